/*
 * Finds out which activity types fit a record and hands them as a menu to an inner
 * CommandMenuCommand. The record's link field leads to its plan; when the menu is to be generated,
 * the lookup with the priorities and then the activity types are queried, each from the callback
 * of the query before. The result is written into the record's own parameter field and travels
 * with the record set. Without a record set, a new record is passed on with no query. A failed
 * query ends the chain with a log entry and a toast.
 */
import { AbstractCommand } from '../../commands/base/abstract-command.ts';
import type { CommandParameters } from '../../commands/base/parameters.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { error } from '../../foundation/util/log.ts';
import { textLiteral } from '../../foundation/util/query-text.ts';
import { resolveFolderAliases } from '../../foundation/util/texts.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { connectionOf } from '../../resources/connection-of.ts';
import { Resource } from '../../resources/resource.ts';
import type { Menu } from './actions.ts';
import { activityTypeMenu, readPriorities } from './activity-types.ts';
import { CommandMenuCommand } from './menu-command.ts';
import { asObject } from './menu-texts.ts';

const DEFAULTS = {
  /** Of the records that menus are opened for. */
  resourceName: '$(ACCOUNT_NAME).Public.Activity/Activity',
  APParamsResourceName: '$(ACCOUNT_NAME).PUBLIC.ACTIVITYPLAN/ACTIVITYPLAN',
  activityTypeResourceName: '$(ACCOUNT_NAME).PUBLIC.ACTIVITYTYPE/ACTIVITYTYPE',
  formDataLookupResourceName: '$(ACCOUNT_NAME).PUBLIC.FORMDATALOOKUP/FORMDATALOOKUP',
  /** Up to the first dot the field with the plan's parameters; the whole is where the menu is read from. */
  FieldName: 'AP_PARAMS',
  APJobTypeField: 'ACTION_TYPE',
  /** The record's field with the key of its plan, and the plan's field with that key. */
  APParamsLinkFromField: 'KEY2',
  APParamsLinkToField: '_QEL_ID',
  /** "true" makes the menu; otherwise the plan's parameters hold one. */
  generateATJSON: 'true',
};

type Parameters = CommandParameters & typeof DEFAULTS;

const LOOKUP_QUERY = "SUBCATEGORY = 'Action Subject' OR SUBCATEGORY = 'Action Type'";

/** Opens the menu of the activity types that apply to a record, by the activity plan that it belongs to. */
export class CommandMenuWrapper extends AbstractCommand<Parameters> {
  declare private menuCommand: CommandMenuCommand;

  constructor(params?: CommandParameters | null, context?: any, label?: string) {
    super(params, context, label);
    // The inner command gets its own copy of what was given, and not the defaults of this class.
    this.menuCommand = new CommandMenuCommand({ ...params }, context, label);
    this.rtcLoaded.addCallback(() => this.menuCommand.rtcCallback());
  }

  protected override getDefaultParameters(): Parameters {
    return { ...DEFAULTS };
  }

  override isEnabled(): boolean {
    return this.menuCommand.isEnabled();
  }

  override getRequiredFields(): string[] {
    return this.menuCommand.getRequiredFields();
  }

  override getDTC(): any {
    return this.menuCommand.getDTC();
  }

  override exec(...given: any[]): void {
    // Comes before the base class starts, as the inner command's _execute may be reached only
    // after three queries have answered.
    this.menuCommand.followUser();
    super.exec(...given);
  }

  override _execute(_rows?: unknown, recordSets?: RecordSet | RecordSet[]): void {
    // Of several record sets only the first counts.
    const recordSet = Array.isArray(recordSets) ? recordSets[0] : recordSets;
    if (recordSet) this.openFor(recordSet);
    else this.openForNewRecord();
  }

  private openForNewRecord(): void {
    const { resourceName, ConnectionId } = this.params;
    const resource = Resource.getResource(this.resolve(resourceName), ConnectionId!);
    if (!resource) {
      error(`CommandMenuWrapper: there is no connection "${ConnectionId}"`);
      return;
    }
    const record = resource.getNewRecord();
    const recordSet = new RecordSet(record.getCompositeKeyField());
    recordSet.setRecord(record);
    this.menuCommand._execute(undefined, recordSet);
  }

  private openFor(recordSet: RecordSet): void {
    const record = recordSet.getByIndex(0);
    // Only the first record gets a menu; an empty set opens nothing.
    if (!record) return;
    const { FieldName, generateATJSON, APParamsResourceName } = this.params;
    const { APParamsLinkFromField, APParamsLinkToField } = this.params;
    // 'AP_PARAMS.AT_KEYS' gives 'AP_PARAMS'; a name without a dot stays whole.
    const field = FieldName.split('.', 1)[0];
    const open = (planParameters: unknown) => {
      // Changes the caller's record, replacing what the field held, because the inner command is
      // given nothing but the record set.
      record.val(field, planParameters);
      this.menuCommand._execute(undefined, recordSet);
    };
    const takePlan = ([plan]: DataRecord[]) => {
      // A record whose plan is not found gets no menu and no message.
      if (!plan) return;
      // The plan's other parameters are kept beside a generated menu; an AT_KEYS among them is
      // replaced, since the menu is set last.
      const parameters = plan.val(field);
      if (String(generateATJSON).toLowerCase() !== 'true') open(parameters);
      else this.buildMenu(plan, (menu) => open({ ...asObject(parameters), AT_KEYS: menu }));
    };
    const isPlan = `${APParamsLinkToField} = ${textLiteral(record.val(APParamsLinkFromField))}`;
    this.query(APParamsResourceName, isPlan, takePlan, 'Error in CommandMenuWrapper getAP: ');
  }

  private buildMenu(plan: DataRecord, callback: (menu: Menu) => void): void {
    const { formDataLookupResourceName, activityTypeResourceName, APJobTypeField } = this.params;
    const jobType = plan.val(APJobTypeField);
    // With a job type such as Repair the query looks for '%<Repair>%'; the angle brackets keep it
    // from matching <RepairAll>. Without one, the plan's action subject decides.
    const isForPlan = jobType
      ? `JOB_TYPES LIKE ${textLiteral(`%<${jobType}>%`)} OR JOB_TYPES = '*'`
      : `ACTION_SUBJECT = ${textLiteral(plan.val('ACTION_SUBJECT'))} OR ACTION_SUBJECT = '*'`;
    // To the query, "_" and "%" within a job type stand for anything.
    const mark = `<${jobType}>`.toLowerCase();
    // Checks the job type literally: for A_B the query would also let <AxB> through, but the mark
    // <a_b> is not in it. Case is ignored, and without a job type the query's choice stands.
    const isMeant = (type: DataRecord) => {
      const jobTypes = String(type.val('JOB_TYPES') ?? '');
      return !jobType || jobTypes === '*' || jobTypes.toLowerCase().includes(mark);
    };
    // An empty lookup is no failure: the priorities are then empty and the menu is sorted by name
    // alone.
    const takeLookup = (lookup: DataRecord[]) =>
      this.query(
        activityTypeResourceName,
        isForPlan,
        (types) => callback(activityTypeMenu(types.filter(isMeant), readPriorities(lookup))),
        'CommandMenuWrapper: Error in querying activity type: ',
      );
    const failureText = 'CommandMenuWrapper: Error in querying formdatalookup: ';
    this.query(formDataLookupResourceName, LOOKUP_QUERY, takeLookup, failureText);
  }

  private resolve(resourceName: string): string {
    return resolveFolderAliases(resourceName, Connections[this.params.ConnectionId!]);
  }

  /** Calls back with the records that the query selects. Without an answer it says so, and nothing opens. */
  private query(
    resourceName: string,
    query: string,
    callback: (records: DataRecord[]) => void,
    failureText: string,
  ): void {
    const { ConnectionId } = this.params;
    const datasource = this.resolve(resourceName);
    const connection = connectionOf(datasource, ConnectionId!);
    // A missing connection and a failed request end here alike; the callback is not called, so the
    // record stays as it was.
    const fail = (failure: unknown) => {
      // An error object shows its message only when it is asked for it.
      const told = failure instanceof Error ? { ...failure, message: failure.message } : failure;
      error(failureText + JSON.stringify(told));
      showToast('The menu could not be loaded. Check the connection and try again.');
    };
    if (!connection) {
      fail(new Error(`there is no connection "${ConnectionId}"`));
      return;
    }
    const take = (answer: any) => {
      // Only the first record set of the answer is read; an answer without one counts as no
      // records, not as a failure.
      const [found] = JSON2RecordSet(answer, undefined, datasource);
      callback(found?.toArray() ?? []);
    };
    connection.getJson('getquery.aspx', { datasource, fields: '*', query }, take, fail);
  }
}
