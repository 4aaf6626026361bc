import type { FileSource } from '../../foundation/connection/types.ts';
import { QelEvent } from '../../foundation/events/event.ts';
import {
  ApplicationObjectNames,
  type ObjectRegistry,
} from '../../foundation/registries/application-objects.ts';
import { ResolveAliases } from '../../foundation/util/aliases.ts';
import { tellSlip } from '../../foundation/util/author-slip.ts';
import { error as logError } from '../../foundation/util/log.ts';
import type { QelMap } from '../object/types.ts';
import { describeLayersAhead } from './composition-layers.ts';
import { compositionPattern, compositionSearch } from './composition-requests.ts';
import { compositionFault, readComposition } from './composition-text.ts';
import { showAhead } from './map-view.ts';

/** Finds the user's default map composition, and takes the application settings out of it before it is loaded. */
export class MapCompLoader {
  _bAppSettingsLoaded = false;
  appSettingsLoaded = new QelEvent<ObjectRegistry>();
  private composition: XMLDocument | null = null;

  isReady(): boolean {
    return this._bAppSettingsLoaded;
  }

  /** Looks in the user's folder, then in the account's; calls back with the path as the table words it, or nothing. */
  findFile(
    folderLocations: { USER?: string; PRODUCTION?: string },
    connection: FileSource,
    defaultMapName: string | null | undefined,
    callback: (path?: string) => void,
  ): void {
    const { USER, PRODUCTION } = folderLocations;
    const pattern = compositionPattern(defaultMapName || 'Home.mc.v2');
    const look = (folder: string | undefined, notThere: () => void) => {
      if (!folder) {
        notThere();
        return;
      }
      const take = (answer: any) => (answer?.Files?.File ? callback(`${folder}/${pattern}`) : notThere());
      connection.getJson('BrowsePath.aspx', compositionSearch(folder, pattern), take, notThere);
    };
    look(USER, () => {
      if (!PRODUCTION) {
        setTimeout(callback, 0);
        return;
      }
      look(PRODUCTION, () => {
        logError(
          `Unable to find default map composition: neither ${USER}/${pattern} nor ${PRODUCTION}/${pattern}`,
        );
        callback();
      });
    });
  }

  /** Has the map show the view of the composition whose settings were taken, so that its imagery is there early. */
  showAhead(map: QelMap): void {
    if (this.composition) showAhead(map, this.composition);
  }

  /** Asks what its layers are like, so that they can be drawn as soon as they are on the map. */
  describeAhead(): void {
    if (this.composition) describeLayersAhead(this.composition);
  }

  /** Registers the composition's `AppSettings` element; nothing when it has none. */
  loadAppSettings(
    fileName: string,
    connection: FileSource,
    applicationObjects: ObjectRegistry,
    success: (applicationObjects: ObjectRegistry) => void,
    failed: () => void,
  ): void {
    const names = ApplicationObjectNames;
    const knownFolders = applicationObjects.getObjectByName(names.KNOWN_FOLDER_LOCATIONS);
    const file = ResolveAliases(fileName, applicationObjects, knownFolders);
    const register = (text: unknown) => {
      const composition = typeof text === 'string' ? readComposition(text) : null;
      if (!composition) {
        tellSlip(file, compositionFault(text)!, 'The map can not be shown.');
        failed();
        return;
      }
      applicationObjects.addObject('mapCompositionFile', file, true);
      const settings = composition.getElementsByTagName('AppSettings')[0];
      applicationObjects.addObject(names.APP_SETTINGS, settings, true);
      this.composition = composition;
      this._bAppSettingsLoaded = true;
      this.appSettingsLoaded._notify(applicationObjects);
      success(applicationObjects);
    };
    connection.getFile({ file, outputFormat: 'string' }, register, (failure) => {
      logError(failure);
      failed();
    });
  }
}
