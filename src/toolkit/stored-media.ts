import { isContent } from '../edits/media/media-names.ts';
import { isWebAddress } from '../foundation/connection/addresses.ts';
import type { ObjectRegistry } from '../foundation/registries/application-objects.ts';
import { remoteConnectionOf } from '../state/application-context.ts';

/** Pages of the data service that hand out stored files, with the parameter that names the file. */
const FILE_PAGE = /\/(getfile|getimage|getmedia|svgrasterizer)\.aspx$/i;
const FILE_PARAMETERS: Record<string, string> = { getmedia: 'id', svgrasterizer: 'url' };

/**
 * Endings of files that a browser shows, plays or saves. All others may come as a page, which runs its scripts and reads the
 * session in its own address: web pages, drawings (SVG), the many kinds of XML, and what the data service doesn't know.
 */
const HARMLESS = new Set(
  `
  arw avif bmp cr2 cr3 dng emf gif heic heics heif ico jfif jp2 jpe jpeg jpg jxl nef orf png psd raf raw rw2 tga tif tiff
  webp wmf
  3g2 3gp 3gpp aac aif aiff amr avi caf flac flv m2ts m4a m4b m4v mid midi mka mkv mov mp2 mp3 mp4 mpeg mpg mts oga ogg
  ogv opus wav weba webm wma wmv
  csv doc docm docx dot dotm dotx eps epub json key log md msg numbers odb odf odg odp ods odt one otp ots ott pages pdf
  pot potx pps ppsm ppsx ppt pptm pptx ps pub rtf tsv txt vsd vsdm vsdx wpd wps xls xlsb xlsm xlsx xlt xltm xltx xps
  accdb dbf dgn dwf dwfx dwg dxf e57 ecw fbx gdb geojson glb gltf gpkg ifc jgw kmz las laz mdb mpp mxd obj pgw pln ply prj
  pts qgz rcp rvt shp shx sid skp sqlite step stl stp tfw xyz
  7z bz2 gz ics rar tar tgz vcf zip
  `.match(/\w+/g),
);

/** Where a server may end a name: it then runs the program, or gives the page, that stands before, whatever follows. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what is looked for
const CUT = /[\x00-\x1f]|\.(?:asp|as[a-z]x|\w*html?|svg|xml)\s*[;:?#%\\/]/i;

const isHarmless = (file: string) =>
  HARMLESS.has(/\.(\w+)\s*$/.exec(file)?.[1].toLowerCase() ?? '') && !CUT.test(file);

/** The stored files that an address asks for. A program that the data service runs is none. */
function filesIn({ pathname, searchParams }: Pick<URL, 'pathname' | 'searchParams'>): string[] {
  const page = FILE_PAGE.exec(pathname)?.[1].toLowerCase();
  if (!page) return /\.(?!as\w+$)[^./]*$/i.test(pathname) ? [pathname] : [];
  const parameter = FILE_PARAMETERS[page] ?? 'file';
  return Array.from(searchParams)
    .filter(([name]) => name.trim().toLowerCase() === parameter)
    .map(([, file]) => file);
}

/** Whether an address that anybody may have entered can do nothing with the user's rights but show something. */
export function handsOut(address: string): boolean {
  try {
    const { pathname, searchParams } = new URL(address, document.baseURI);
    const path = decodeURIComponent(pathname);
    const files = filesIn({ pathname: path, searchParams });
    // What came with a record is a photo or recording, and named after its type. Of these only drawings run.
    const isMedia = /\/getmedia\.aspx$/i.test(path);
    const isShown = (file: string) => (isMedia ? !/\.[^./]*(?:svg|ml)\s*$/i.test(file) : isHarmless(file));
    return !CUT.test(path) && files.length > 0 && files.every(isShown);
  } catch {
    return false;
  }
}

/** Whether two addresses ask for the same stored files, or both for none. */
export function asksForSameFiles(one: string, other: string): boolean {
  const [files, others] = [one, other].map((address) => filesIn(new URL(address, document.baseURI)));
  return files.length === others.length && files.every((file, index) => file === others[index]);
}

/**
 * A link to a stored file gets the session that it needs, and no other link does. What lies on the device, or is the content
 * itself, stays.
 */
export function loadableAddress(value: unknown, applicationObjects: ObjectRegistry): unknown {
  if (typeof value !== 'string' || value === '' || isContent(value)) return value;
  const isOnDevice = /^[a-z][a-z\d+.-]*:/i.test(value) && !isWebAddress(value);
  if (isOnDevice) return value;
  const connection = remoteConnectionOf(applicationObjects);
  const address = isWebAddress(value) ? value : connection.getBaseUrl() + value;
  return handsOut(address) ? connection.finalizeUrl(address) : address;
}
