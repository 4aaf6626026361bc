import { errorMessage, type IConnection, type RequestError } from '../../foundation/connection/types.ts';
import { showAlert } from '../../platform/widgets/alert.ts';

/**
 * Makes a folder of the data service with all folders above it. The path has its names joined by "."; the first two,
 * account and user, are there already unless `startIndex` says otherwise. The success callback is told whether the folder
 * existed before.
 */
export function CreateDirectory(
  connection: IConnection,
  directory: string,
  params?: { startIndex?: number } | null,
  success?: (existed: boolean, answer: unknown) => void,
  error?: (message: null, failure?: RequestError) => void,
): void {
  const levels = directory.split('.');

  const create = (level: number) => {
    const isLast = level === levels.length - 1;
    const goOn = (finish: () => void) => (isLast ? finish() : create(level + 1));
    connection.getJson(
      'CreateDirectory.aspx',
      { directory: levels.slice(0, level + 1).join('.') },
      (answer) => goOn(() => success?.(false, answer)),
      (failure) =>
        goOn(() => {
          if (errorMessage(failure).includes('already exists')) success?.(true, null);
          else check(failure);
        }),
    );
  };

  /** The folder may be there although it could not be made. */
  const check = (failure: RequestError) => {
    connection.getJson(
      'GetDirectories.aspx',
      { directories: directory },
      (answer) => {
        if (answer?.Response?.Directories?.Directory) success?.(true, null);
        else error?.(null, failure);
      },
      (reason) => showAlert(`Error getting directory "${directory}".${errorMessage(reason)}`),
    );
  };

  const startIndex = params?.startIndex ?? 2;
  if (levels.length <= startIndex) success?.(true, null);
  else create(startIndex);
}
