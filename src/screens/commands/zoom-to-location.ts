import { AbstractCommand } from '../../commands/base/abstract-command.ts';
import type { CommandParameters } from '../../commands/base/parameters.ts';
import { SilentEvent } from '../../foundation/events/event.ts';
import { ApplicationObjectNames, appRegistry } from '../../foundation/registries/application-objects.ts';
import { type Box, setBounds, setView } from '../../map/facade/view.ts';
import type { QelMap } from '../../map/object/types.ts';

const SIDES = ['XMin', 'YMin', 'XMax', 'YMax'] as const;

function boxOf(bag: CommandParameters): Box {
  const [xMin, yMin, xMax, yMax] = SIDES.map((side) => Number.parseFloat(bag[side]) || 0);
  return { xMin, yMin, xMax, yMax };
}

/** What the display of a search result asks for: a box of its own, and word when the view is there. */
interface ZoomWish extends CommandParameters {
  MinZoom?: number | string;
  MaxZoom?: number | string;
  zoomCallback(isViewChanging: boolean): void;
}

/** As close as the map comes without a limit of its own: the surroundings tell where a place or a parcel is. */
const CLOSEST = { place: 17, parcel: 19 };

const isZoomWish = (given: any): given is ZoomWish => typeof given?.zoomCallback === 'function';

/** Fits the map to a box in degrees. */
export class ZoomToLocation extends AbstractCommand {
  readonly commandExecuted = new SilentEvent();
  private readonly bounds = boxOf(this.params);
  private readonly map: QelMap | undefined = appRegistry()?.getObjectByName(ApplicationObjectNames.MAP);

  protected override getDefaultParameters(): CommandParameters {
    return { XMin: 0, YMin: 0, XMax: 0, YMax: 0 };
  }

  override getName(): string {
    return 'Zoom to location Command';
  }

  override exec(wish?: unknown): void {
    const map = this.map ?? appRegistry()?.getObjectByName(ApplicationObjectNames.MAP);
    if (!map) return;
    if (!isZoomWish(wish)) {
      setBounds(map, this.bounds);
      return;
    }
    const box = boxOf(wish);
    const isPlace = box.xMin === box.xMax && box.yMin === box.yMax;
    const { MinZoom = this.params.MinZoom, MaxZoom = this.params.MaxZoom } = wish;
    const viewOf = () => [map.getZoom(), map.getCenter().latitude, map.getCenter().longitude].join();
    const former = viewOf();
    setBounds(map, box);
    const zoom = map.getZoom();
    const least = Number(MinZoom) || 0;
    const most = Number(MaxZoom) || (isPlace ? CLOSEST.place : CLOSEST.parcel);
    const allowed = Math.min(Math.max(zoom, least), most);
    if (allowed !== zoom) setView(map, { zoom: allowed });
    wish.zoomCallback(viewOf() !== former);
  }
}
