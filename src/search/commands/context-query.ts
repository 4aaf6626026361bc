import { errorMessage, type RequestParameters, type ServerJSON } from '../../foundation/connection/types.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { Bounds } from '../../geometry/bounds.ts';
import { Point } from '../../geometry/point.ts';
import { readWkt } from '../../geometry/texts/wkt.ts';
import { getBounds } from '../../map/facade/view.ts';
import type { CommandContext } from '../../state/application-context.ts';

/** What the context query reads of its parameters. Numbers may be texts; only whole ones count. */
export interface ContextQueryParameters {
  /** Empty for the centre of the map view. */
  ContextPointWkt?: string;
  ResourceName?: string;
  /** The field that receives each record's distance. */
  DistanceFieldName?: string;
  /** So many records around the place are enough. */
  TargetRecordsNumber?: number | string;
  /** Half the width of the area. */
  MaxRange?: number | string;
  MaximumRange?: number | string;
  /** 1 miles, 2 kilometres, 3 metres, 4 feet. */
  RangeUnits?: number | string;
  MaxRecords?: number | string;
  /** Milliseconds. */
  TimeLimit?: number | string;
  ConnectionId?: string;
  [name: string]: any;
}

const DEFAULTS = {
  ContextPointWkt: '',
  ResourceName: 'MX.Prop.ParcelDetail/ParcelDetail',
  DistanceFieldName: 'DIST_TO_CONTEXT_POINT',
  TargetRecordsNumber: 500,
  RangeUnits: 1,
  MaxRecords: 5000,
  TimeLimit: 10_000,
  ConnectionId: 'MX',
};
const DEFAULT_RANGE = 5;

/** Name and size in degrees of each unit, the same on both axes. */
const UNITS: Record<number, { name: string; degrees: number }> = {
  1: { name: 'MILE', degrees: 0.01448016217781639 },
  2: { name: 'KILOMETER', degrees: 0.00899928005759539 },
  3: { name: 'METER', degrees: 0.00000899928005759 },
  4: { name: 'FOOT', degrees: 0.00000274245495791 },
};
const MAX_HALF_WIDTH = 10 * UNITS[1].degrees;

const whole = (value: unknown) => Number.parseInt(String(value), 10);

/** How one of the two questions stands. */
type QueryState =
  | { phase: 'asked' }
  | { phase: 'answered'; answer: ServerJSON; count: number }
  | { phase: 'failed'; failure: unknown };

type Decision = { answer?: ServerJSON } | { failure: unknown };

/** Which answer to take, or none yet. `everywhere` looked at the whole resource, `around` at the area only. */
export function decide(
  everywhere: QueryState,
  around: QueryState,
  isLate: boolean,
  { enough, limit }: { enough: number; limit: number },
): Decision | null {
  const isWholeAnswer = everywhere.phase === 'answered' && everywhere.count < limit;
  if (everywhere.phase !== 'asked' && around.phase !== 'asked') {
    if (around.phase === 'answered' && around.count >= enough) return around;
    if (isWholeAnswer) return everywhere;
    if (everywhere.phase === 'failed' && around.phase === 'failed') return around;
    if (around.phase !== 'answered') return {};
    return everywhere.phase === 'answered' || around.count > 0 ? around : {};
  }
  if (!isLate) return null;
  if (everywhere.phase === 'asked') return around.phase === 'asked' ? {} : around;
  return isWholeAnswer || everywhere.phase === 'failed' ? everywhere : null;
}

/**
 * Asks the same question twice at once, about all records and about those around a place, and gives the more useful
 * answer: a result that the service keeps, with the distance of each record. The defaults are written into `params`.
 */
export function contextQuery(
  params: ContextQueryParameters,
  queryParams: RequestParameters,
  context: CommandContext,
  success: (answer?: ServerJSON) => void,
  failure: (message: string, cause?: unknown) => void,
): void {
  for (const [name, value] of Object.entries(DEFAULTS)) params[name] ||= value;
  params.MaxRange = params.MaxRange || params.MaximumRange || DEFAULT_RANGE;
  const connection = Connections[params.ConnectionId!];
  const unit = UNITS[whole(params.RangeUnits)];
  const request = {
    datasource: params.ResourceName,
    cache: true,
    recordProcessors: JSON.stringify({
      type: 'SpatialOperation',
      params: {
        operation: 'distance',
        geometry: params.ContextPointWkt,
        unit: unit?.name ?? UNITS[1].name,
        sourceGeoType: 'CENTROID',
        outputField: params.DistanceFieldName,
      },
    }),
    outputWriter: JSON.stringify({
      type: 'ListWriter',
      params: {
        preserveCalcFieldScript: true,
        customFields: [{ name: params.DistanceFieldName, label: params.DistanceFieldName, type: 'double' }],
      },
    }),
  };

  const limits = { enough: whole(params.TargetRecordsNumber), limit: whole(params.MaxRecords) };
  const states: QueryState[] = [{ phase: 'asked' }, { phase: 'asked' }];
  let isLate = false;
  let isDecided = false;
  const check = () => {
    const decision = isDecided ? null : decide(states[0], states[1], isLate, limits);
    if (!decision) return;
    isDecided = true;
    clearTimeout(timer);
    if ('failure' in decision) failure(`Server error - ${errorMessage(decision.failure)}`, decision.failure);
    else success(decision.answer);
  };
  const ask = (position: 0 | 1, question: RequestParameters) => {
    const end = (state: QueryState) => {
      states[position] = state;
      check();
    };
    connection.getJson(
      `${connection.getBaseUrl()}GetQuery.aspx`,
      question,
      (answer: ServerJSON) => {
        const count = whole(answer?.Response?.Results?.totalRecords);
        end({ phase: 'answered', answer, count: Number.isNaN(count) ? 0 : count });
      },
      (cause: unknown) => end({ phase: 'failed', failure: cause }),
    );
  };
  const timer = setTimeout(() => {
    isLate = true;
    check();
  }, whole(params.TimeLimit));

  const area = areaAround(params, unit?.degrees, context);
  const given = queryParams.inclusionGeometries;
  ask(0, { ...request, maxRecords: params.MaxRecords, ...queryParams });
  ask(1, { ...request, ...queryParams, inclusionGeometries: given ? `${given},${area}` : area });
}

/** The area as WKT, in the proportions of the map view. */
function areaAround(
  { ContextPointWkt, MaxRange }: ContextQueryParameters,
  degrees: number | undefined,
  { map }: CommandContext,
): string {
  const view = getBounds(map!);
  const { x, y } = (ContextPointWkt && readWkt(ContextPointWkt)?.getCenter()) || view.getCenter();
  const wanted = whole(MaxRange) * (degrees ?? Number.NaN);
  const halfWidth = Math.min(wanted || MAX_HALF_WIDTH, MAX_HALF_WIDTH);
  const halfHeight = (halfWidth * (view.yMax - view.yMin)) / (view.xMax - view.xMin);
  const corners = [new Point(x - halfWidth, y - halfHeight), new Point(x + halfWidth, y + halfHeight)];
  return new Bounds(corners).toString();
}
