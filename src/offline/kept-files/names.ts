import { publish, publishAll, publishGlobal } from '../../foundation/names/names.ts';
import { deviceCache } from './device-cache.ts';
import { FileCacheManager } from './file-cache-manager.ts';
import { FileDownloader } from './file-downloader.ts';
import { IOFileManager } from './file-manager.ts';

// From here on, connections other than the data service's keep their files on the device.
publish('Qel.Core.Cache', deviceCache);
publishGlobal('cacheadvanced', deviceCache);
publishAll('Qel.Toolkit', { FileCacheManager, FileDownloader, IOFileManager });
