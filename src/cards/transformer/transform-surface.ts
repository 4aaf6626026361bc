/*
 * Loads the metadata of a resource, has `SurfaceTransformerV2` find a widget for the record and
 * surface, and renders that widget into the target element. Control runs through callbacks:
 * `loadResourceMetadata` leads to `transform`, which is given `draw` to finish the work. The
 * function returns nothing, so a caller learns the outcome from its two callbacks.
 */
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { debug, error } from '../../foundation/util/log.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import type { RecordSet } from '../../records/record-set.ts';
import { Resource } from '../../resources/resource.ts';
import type { IWidget, WidgetParameters } from '../widgets/widget.ts';
import { SurfaceTransformerV2 } from './record-transformer.ts';

interface TransformSurfaceParameters extends WidgetParameters {
  /** False only hands the widget over. */
  renderAfterTransform?: boolean;
  clearBeforeRender?: boolean;
  connectionId?: string;
}

/** Draws a record of a resource into an element, as it is configured for the surface. */
export function TransformSurface(
  record: DataRecord | RecordSet | null | undefined,
  resourceName: string,
  surfaceName: string,
  targetElement: HTMLElement | null,
  params?: TransformSurfaceParameters | null,
  successCallback?: (recordSet?: RecordSet, widget?: IWidget) => void,
  errorCallback?: (message: string) => void,
): void {
  const fail = (message: string) => {
    error(message);
    errorCallback?.(message);
  };
  // Both switches count as on unless they are exactly false, so a call without `params` renders
  // into a cleared element.
  const isRendered = params?.renderAfterTransform !== false;
  const isCleared = params?.clearBeforeRender !== false;
  const registry = SurfaceTransformerV2.applicationObjects;
  const connectionId =
    params?.connectionId || registry?.getObjectByName(ApplicationObjectNames.CONNECTION_ID) || '';
  const resource = Resource.getResource(resourceName, connectionId);
  if (!resource) {
    fail(`Resource could not be created in SurfaceTransformer: ${resourceName}`);
    return;
  }

  const draw = (recordSet?: RecordSet, widget?: IWidget) => {
    debug(`TransformSurface: runTransformation: ${surfaceName}`);
    // In this mode neither widget nor target is checked, so the callback may get an undefined
    // widget.
    if (!isRendered) {
      successCallback?.(recordSet, widget);
      return;
    }
    if (!widget || !targetElement) {
      fail(`TransformSurface: Widget for surface: '${surfaceName}', resource: '${resourceName}' not found.`);
      return;
    }
    try {
      widget.render(recordSet ?? widget.recordSet, targetElement, isCleared);
    } catch (failure) {
      const { stack, message } = failure as Error;
      fail(`TransformSurface: Exception: ${stack || message}`);
      return;
    }
    // Stands outside the `try`, so an exception from the caller's own callback is not reported as
    // a failed rendering.
    successCallback?.(recordSet, widget);
  };

  resource.loadResourceMetadata(() => {
    debug('TransformSurface: runTransformation');
    // `params` is spread last: a `ConnectionId` or `applicationObjects` in it replaces the value
    // worked out here.
    const bag = { ConnectionId: connectionId, applicationObjects: registry, ...params };
    SurfaceTransformerV2.transform(record, resource, surfaceName, bag, draw);
  });
}
