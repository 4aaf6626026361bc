import { Inflate, inflateSync } from 'fflate';

/** Bytes to which an archive may unfold. A file of three megabytes can hold a thousand times as much. */
const MOST_BYTES = 200 * 1024 * 1024;

/** Packed bytes that are unfolded in one go. */
const PIECE = 16 * 1024;

/** Milliseconds of work after which the page has its turn. */
const LONGEST_WORK = 30;

/** An archive that unfolds to more than anybody needs, or to more than it says. */
export class OversizedArchive extends Error {}

interface PackedFile {
  name: string;
  bytes: Uint8Array;
  isPacked: boolean;
  /** Bytes that it has when it is unfolded, as the archive says. */
  size: number;
}

/** Reads the list at the end of an archive. */
function filesOf(archive: ArrayBuffer): PackedFile[] {
  const view = new DataView(archive);
  const short = (place: number) => view.getUint16(place, true);
  const long = (place: number) => view.getUint32(place, true);
  let end = view.byteLength - 22;
  while (long(end) !== 0x06054b50) end--;
  let place = long(end + 16);
  return Array.from({ length: short(end + 10) }, () => {
    const [nameEnd, header] = [place + 46 + short(place + 28), long(place + 42)];
    const isUnicode = (short(place + 8) & 0x800) !== 0;
    const name = new TextDecoder(isUnicode ? 'utf-8' : 'latin1').decode(archive.slice(place + 46, nameEnd));
    const begin = header + 30 + short(header + 26) + short(header + 28);
    const file = {
      name,
      bytes: new Uint8Array(archive, begin, long(place + 20)),
      isPacked: short(place + 10) !== 0,
      size: long(place + 24),
    };
    place = nameEnd + short(place + 30) + short(place + 32);
    return file;
  });
}

/** Unfolds a file in pieces, since a packed one may hold a thousand times as much as it seems. */
async function unfold({ name, bytes, size }: PackedFile, rest: () => Promise<void>): Promise<Uint8Array> {
  const content = new Uint8Array(size);
  let length = 0;
  const inflate = new Inflate((part) => {
    if (length + part.length > size) throw new OversizedArchive(`"${name}" is larger than it says`);
    content.set(part, length);
    length += part.length;
  });
  for (let from = 0; from < bytes.length; from += PIECE) {
    inflate.push(bytes.subarray(from, from + PIECE), from + PIECE >= bytes.length);
    await rest();
  }
  if (length < size) throw new Error(`"${name}" breaks off`);
  return content;
}

/** The same for a file of one piece, in a tenth of the time. There are hundreds of them. */
function unfoldSmall({ name, bytes, size }: PackedFile): Uint8Array {
  // One byte more shows whether it is larger than it says; what goes beyond that is dropped.
  const content = inflateSync(bytes, { out: new Uint8Array(size + 1) });
  if (content.length > size) throw new OversizedArchive(`"${name}" is larger than it says`);
  if (content.length < size) throw new Error(`"${name}" breaks off`);
  return content;
}

/** Gives the files of an archive one by one. One that names too large a size is refused unread. */
export async function* unpack(archive: ArrayBuffer): AsyncGenerator<{ name: string; content: Uint8Array }> {
  const files = filesOf(archive);
  const sum = files.reduce((bytes, { size }) => bytes + size, 0);
  if (sum > MOST_BYTES) throw new OversizedArchive(`it would unfold to ${sum} bytes`);
  let lastRest = performance.now();
  const rest = async () => {
    if (performance.now() - lastRest < LONGEST_WORK) return;
    await new Promise((resolve) => setTimeout(resolve));
    lastRest = performance.now();
  };
  for (const file of files) {
    const { name, bytes, isPacked, size } = file;
    let content = bytes;
    if (isPacked) content = bytes.length > PIECE ? await unfold(file, rest) : unfoldSmall(file);
    else if (bytes.length !== size) throw new Error(`"${name}" breaks off`);
    yield { name, content };
    await rest();
  }
}
