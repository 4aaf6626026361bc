import { unsentRecords } from '../../edits/queue/waiting-edits.ts';
import { errorMessage, type RequestParameters, type ServerJSON } from '../../foundation/connection/types.ts';
import { getPackage } from '../../foundation/util/basics.ts';
import { error } from '../../foundation/util/log.ts';
import { distanceBetweenLatLongs } from '../../geometry/earth/sphere.ts';
import { Point } from '../../geometry/point.ts';
import { watchHeading } from '../../platform/shell/motion.ts';
import {
  getPosition,
  LONGEST_SEARCH,
  NoPosition,
  type PositionFailure,
  type PositionFix,
  watchPosition,
} from '../../platform/shell/position.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { connectionOf } from '../../resources/connection-of.ts';
import { AbstractCommand } from '../base/abstract-command.ts';
import type { CommandParameters } from '../base/parameters.ts';
import {
  commonMembers,
  enteredMembers,
  enteredValue,
  keyMembers,
  QuestionControl,
  type StoredConfiguration,
} from '../base/question-control.ts';
import { orderByHeading } from './heading-order.ts';
import { queryParameters } from './query-parameters.ts';
import { askWithUnsent, layUnsentOver } from './unsent-records.ts';

/** Gets the records of each answer. After a failure the set is empty and the reason stands beside it. */
type QueryCallback = (recordSet: RecordSet, failure?: unknown) => void;

/** Milliseconds before the first question for the position. */
const POSITION_DELAY = 1000;
const FIRST_HEADING = 220;

/** The code of a position that the user doesn't give. */
const REFUSED = 1;

/** The first value that is there, under a name in either spelling. */
function read(bag: RequestParameters, name: string): any {
  return bag[name] || bag[name.charAt(0).toLowerCase() + name.slice(1)];
}

function readWhole(bag: RequestParameters, name: string, standard: number): number {
  return Number.parseInt(read(bag, name), 10) || standard;
}

function readPenaltyScale(bag: RequestParameters): number {
  const given = bag.PenaltyScale ?? bag.penaltyScale ?? 10;
  const scale = Number.parseInt(given, 10);
  return scale >= 0 ? scale : 6;
}

/**
 * Fetches records by key, or those around a place: that of a record, or where the device is, also following it. With
 * the compass it orders them by what lies ahead.
 */
export class QueryCommand extends AbstractCommand {
  static override readonly commandName = 'QUERYCOMMAND';

  declare private records: DataRecord[];
  declare private lastFix: PositionFix | null;
  declare private origin: Point | null;
  declare private heading: number;
  declare private endPositionWatch: (() => void) | null;
  declare private endHeadingWatch: (() => void) | null;
  /** Each question for the position has a number: what answers an older one is out of date. */
  declare private asked: number;
  declare private answered: number;

  constructor(params?: RequestParameters | null, context?: any, label?: string) {
    super(params, context, label);
    this.records = [];
    this.lastFix = null;
    this.origin = null;
    this.heading = FIRST_HEADING;
    this.endPositionWatch = null;
    this.endHeadingWatch = null;
    this.asked = 0;
    this.answered = 0;
    const { resource } = (this.context ?? {}) as any;
    this.params.ResourceName ||= resource?.resourceName;
    this.params.ConnectionId ||=
      resource?.connectionId ?? this.context?.applicationObjects?.getObjectByName('connectionID');
  }

  override getDTC(): QuestionControl {
    return new QuestionControl(this, {
      file: 'INPUTVALIDATOR_QEL_TOOLKIT_COMMANDS_QUERYCOMMAND_MERIDAXDASHBOARD_DTC',
      title: 'Query Command',
      configure: configurationOf,
    });
  }

  override exec(recordSet?: RecordSet | null, callback?: QueryCallback): void {
    const passed = recordSet instanceof RecordSet ? recordSet : undefined;
    const answer = typeof callback === 'function' ? callback : () => {};
    const first = passed?.getByIndex(0);
    const required = String(this.params.RequiredFields ?? '')
      .split(',')
      .map((name) => name.trim())
      .filter(Boolean);
    if (passed && first && required.length && required.every((name) => first.val(name) != null)) {
      answer(passed);
      return;
    }
    const { Service } = this.params;
    if (!Service) {
      error("'Service' is a required parameter in query command");
      return;
    }
    // What belongs to this run stays out of the command's own parameters, which serve the next one too.
    const links = this.params.Links || this.params.links;
    const run: RequestParameters = { dataSource: this.params.ResourceName };
    if (links) run.links = typeof links === 'object' ? JSON.stringify(links) : links;
    const service = String(Service).toUpperCase();
    if (service === 'GETBYKEY') Object.assign(run, this.keyOf(first));
    if (service === 'GETBYGEOMETRY' && !read(this.params, 'Geo')) this.queryAround(run, passed, answer);
    else this.send(run, passed, answer);
  }

  /** A streamed record is found by its bucket and its key together. Whoever names a key needs no record. */
  private keyOf(record: DataRecord | null | undefined): RequestParameters {
    const { KeyFields, KeyValues } = this.params;
    if (KeyFields && KeyValues) return { keyName: KeyFields, keyValue: KeyValues };
    if (!record) return {};
    const names = KeyFields ? String(KeyFields).split(',') : record.getCompositeKeyField();
    const wanted = !KeyFields && record.val('_CFTID') ? ['_CFTID', ...names] : names;
    return {
      keyName: wanted.join(','),
      keyValue:
        wanted.length === 1 ? record.val(wanted[0]) : wanted.map((name) => record.val(name)).join(':'),
    };
  }

  /** Whether the record was made on this device and is not sent yet: nobody else can tell more of it. */
  private isOnlyHere(record: DataRecord): boolean {
    const { ResourceName, ConnectionId } = this.params;
    const [keyField] = record.getCompositeKeyField();
    const key = String(record.getKey());
    return unsentRecords(String(ConnectionId), String(ResourceName)).some(
      ({ isNew, isDeleted, values }) => isNew && !isDeleted && values[keyField] === key,
    );
  }

  private queryConnection() {
    const { resource, ResourceName, ConnectionId } = this.params as any;
    const name = resource?.resourceName ?? resource?.getResourceName?.();
    const isSame = name && String(name).toLowerCase() === String(ResourceName ?? '').toLowerCase();
    const own = isSame ? resource.dataConnectionId || resource.connectionId : null;
    return connectionOf(ResourceName, own || ConnectionId || '');
  }

  /** Gives the records as the caller wants them: in a set of their own, or in the passed one, which is on show. */
  private giver(passed: RecordSet | undefined, answer: QueryCallback): QueryCallback {
    return (result, failure) => {
      if (!this.params.IsOnDisplay || !passed) {
        answer(result, failure);
        return;
      }
      const records = result.toArray();
      passed.clear();
      passed.addRecordCollection(records);
      answer(passed, failure);
    };
  }

  private send(run: RequestParameters, passed: RecordSet | undefined, answer: QueryCallback): void {
    const { Service, ResourceName, ModifyRecordSetDelegate } = this.params;
    const finish = this.giver(passed, answer);
    const fail = (failure: unknown) => {
      error(`Error in ${Service} ${errorMessage(failure)}`);
      finish(new RecordSet(), failure);
    };
    const connection = this.queryConnection();
    if (!connection) {
      fail(new Error(`there is no connection "${this.params.ConnectionId}"`));
      return;
    }
    const page = `${Service}.aspx`;
    const params = queryParameters({ ...this.params, ...run });
    const question = { connection, resource: String(ResourceName), page, params };
    const take = (result: RecordSet) => {
      this.records = result.toArray();
      const change = ModifyRecordSetDelegate ? getPackage(ModifyRecordSetDelegate) : undefined;
      if (typeof change === 'function') change(result, finish);
      else finish(result);
    };
    const first = passed?.getByIndex(0);
    if (first && params.keyName && this.isOnlyHere(first)) {
      const known = new RecordSet(first.getCompositeKeyField());
      known.setRecord(first.clone(), true);
      layUnsentOver(known, question, () => take(known));
      return;
    }
    const read = (json: ServerJSON) => JSON2RecordSet(json, undefined, ResourceName)?.[0] ?? new RecordSet();
    askWithUnsent(question, read, take, fail);
  }

  // Around the device.

  private queryAround(run: RequestParameters, passed: RecordSet | undefined, answer: QueryCallback): void {
    this.clearWatches();
    const { params } = this;
    const follows = Boolean(params.WatchPosition);
    const geometry = params.IgnoreRecord || follows ? null : passed?.getByIndex(0)?.val('GEOMETRY');
    const take = (fix: PositionFix) => {
      if (!this.accept(fix) && follows) return;
      const { longitude, latitude } = fix.coords;
      const number = ++this.asked;
      const around = {
        Geo: geometry ? String(geometry) : `POINT(${longitude} ${latitude})`,
        geoBufferDist: read(params, 'GeoBufferDist') || read(params, 'BufferDist') || 100,
        geoBufferUnit: read(params, 'GeoBufferUnit') || 3,
        returnGeoType: read(params, 'ReturnGeoType') || 3,
        fields: read(params, 'Fields') || '',
      };
      this.send({ ...run, ...around }, passed, (result, failure) => {
        if (number < this.answered) return;
        this.answered = number;
        answer(result, failure);
      });
    };
    const fail = (failure: PositionFailure) => {
      const { message, code } = failure;
      error(`Position Error: ${message}. Error Code: ${code}.`);
      // Whoever waits would do so for ever. While the position is followed, it may still come, unless it is refused.
      if (!follows || code === REFUSED) answer(new RecordSet(), new NoPosition(failure));
    };
    const precise = { enableHighAccuracy: true, maximumAge: 0 };
    const start = setTimeout(() => {
      if (!follows) {
        getPosition(take, fail, { ...precise, timeout: LONGEST_SEARCH });
        return;
      }
      const timeout = readWhole(params, 'PositionTimeoutDuration', 1000);
      this.endPositionWatch = watchPosition(take, fail, { ...precise, timeout });
    }, POSITION_DELAY);
    this.endPositionWatch = () => clearTimeout(start);
    if (params.WatchHeading) this.followHeading(passed, answer);
  }

  /** Whether the fix lies far enough from the last one that counted. */
  private accept(fix: PositionFix): boolean {
    const place = new Point(fix.coords.longitude, fix.coords.latitude);
    const threshold = readWhole(this.params, 'PositionThreshold', 10);
    if (this.lastFix && this.origin && distanceBetweenLatLongs(this.origin, place) <= threshold) return false;
    this.lastFix = fix;
    this.origin = place;
    return true;
  }

  private followHeading(passed: RecordSet | undefined, answer: QueryCallback): void {
    const threshold = readWhole(this.params, 'HeadingThreshold', 6);
    const finish = this.giver(passed, answer);
    const giveOrdered = (records: DataRecord[], failure?: unknown) => {
      const result = new RecordSet(records[0]?.getCompositeKeyField() ?? passed?.getKeyFields());
      result.addRecordCollection(records);
      finish(result, failure);
    };
    this.endHeadingWatch = watchHeading(
      (heading) => {
        const turn = Math.abs(heading - this.heading) % 360;
        if (Math.min(turn, 360 - turn) < threshold) return;
        this.heading = heading;
        giveOrdered(this.getRecords());
      },
      (failure) => {
        error(failure);
        giveOrdered([], failure);
      },
      readWhole(this.params, 'HeadingTimeoutDuration', 250),
    );
  }

  /** The records of the last answer, what lies ahead first; none before the device's place is known. */
  getRecords(): DataRecord[] {
    if (!this.origin) return [];
    return orderByHeading(this.records, {
      origin: this.origin,
      heading: this.heading,
      range: readWhole(this.params, 'HeadingRange', 15),
      penaltyScale: readPenaltyScale(this.params),
    });
  }

  /** Ends the following of position and compass, also where it is only about to begin. */
  clearWatches(): void {
    this.endPositionWatch?.();
    this.endHeadingWatch?.();
    this.endPositionWatch = null;
    this.endHeadingWatch = null;
  }
}

function configurationOf(entered: CommandParameters): StoredConfiguration {
  const config = commonMembers(entered, 'Query Command');
  const service = String(config.Service).toUpperCase();
  if (service === 'GETBYKEY') Object.assign(config, keyMembers(entered));
  if (service === 'GETBYGEOMETRY') {
    config.Geo = enteredValue(entered, 'Geo', "record.val('GEOMETRY')");
    if (entered.GeoBufferDist) {
      config.GeoBufferDist = Number.parseInt(entered.GeoBufferDist, 10);
      config.GeoBufferUnit = Number.parseInt(entered.GeoBufferUnit, 10) || 0;
    }
  }
  return {
    ...config,
    ...enteredMembers(entered, ['Links']),
    Fields: entered.Fields || '*',
    ...enteredMembers(entered, ['MaxRecords', 'OrderBy', 'SortDir', 'CloseWindow']),
  };
}
