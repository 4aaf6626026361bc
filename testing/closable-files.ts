interface OpenFile {
  close(): void;
  getSize(): number;
  truncate(size: number): void;
  write(bytes: ArrayBufferView, place: { at: number }): number;
}

/**
 * For tests, in the databases' own thread: closes their files when a message comes, as a browser may do behind a resting app, or ends
 * the whole thread. In one of the name "full", no file can grow.
 */
const files: OpenFile[] = [];
const handles = FileSystemFileHandle.prototype as unknown as { createSyncAccessHandle(): Promise<OpenFile> };
const { createSyncAccessHandle: openFile } = handles;
handles.createSyncAccessHandle = async function () {
  const file = await openFile.call(this);
  files.push(file);
  if (self.name === 'full') keepSize(file);
  return file;
};
new BroadcastChannel('close files').onmessage = () => {
  for (const file of files) file.close();
};

new BroadcastChannel('end thread').onmessage = () => self.close();

function keepSize(file: OpenFile): void {
  const { truncate, write } = file;
  const needRoom = (size: number) => {
    if (size > file.getSize()) throw new DOMException('There is no room.', 'QuotaExceededError');
  };
  file.truncate = (size) => {
    needRoom(size);
    truncate.call(file, size);
  };
  file.write = (bytes, place) => {
    needRoom(place.at + bytes.byteLength);
    return write.call(file, bytes, place);
  };
}
