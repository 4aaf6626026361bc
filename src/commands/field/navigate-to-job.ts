import { errorMessage, type ServerJSON } from '../../foundation/connection/types.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { error } from '../../foundation/util/log.ts';
import { resolveFolderAliases } from '../../foundation/util/texts.ts';
import { canNavigate, navigateTo } from '../../platform/shell/navigation.ts';
import { tellWhenSlow } from '../../platform/widgets/slow-notice.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { isRealFix } from '../../position/fix.ts';
import { GeoLocationManager } from '../../position/location-manager.ts';
import { JSON2RecordSet } from '../../records/answers/answer-reader.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import { RecordSet } from '../../records/record-set.ts';
import { connectionOf } from '../../resources/connection-of.ts';
import type { CommandContext } from '../../state/application-context.ts';
import { AbstractCommand } from '../base/abstract-command.ts';
import type { CommandParameters } from '../base/parameters.ts';
import { destinationOf } from './destination.ts';

interface JobParameters extends CommandParameters {
  /** The table that links features with the activities that are planned for them. */
  rLinkResourceName: string;
  /** Field of a link that holds "KEY:" and the name of the key field of the record that it leads to. */
  keyType: string;
  /** Field of a link that holds the key itself. */
  keyValue: string;
  /** Field of a link that holds the resource of the record that it leads to. */
  rLinkResourceField: string;
  /** Key field of a feature. */
  featureKeyField: string;
  geometryField: string;
}

/** Opens a navigation app with the way to the next job: a feature, or the record that a link leads to. */
export class NavigateToJob extends AbstractCommand<JobParameters> {
  private readonly connectionId: string;
  /** Of the newest search. */
  private endNotice = () => {};

  constructor(params?: CommandParameters | null, context?: CommandContext | null, label?: string) {
    super(params, context, label);
    this.connectionId =
      this.params.ConnectionId ||
      this.context.applicationObjects.getObjectByName(ApplicationObjectNames.CONNECTION_ID);
    this.params.rLinkResourceName = resolveFolderAliases(
      this.params.rLinkResourceName,
      Connections[this.connectionId],
    );
  }

  protected override getDefaultParameters(): JobParameters {
    return {
      rLinkResourceName: '$(ACCOUNT_NAME).public.feature2ap/feature2ap',
      keyType: 'KEYTYPE2',
      keyValue: 'KEY2',
      rLinkResourceField: 'RESOURCE2',
      featureKeyField: '_QEL_ID',
      geometryField: 'GEOMETRY',
    };
  }

  override isEnabled(): boolean {
    return canNavigate();
  }

  override exec(recordSet?: unknown): void {
    const record = recordSet instanceof RecordSet ? recordSet.getByIndex(0) : undefined;
    if (!record) {
      this.report('No records passed into command', 'Next job unavailable');
      return;
    }
    const { params } = this;
    const resourceName = record.getResourceName() ?? '';
    if (resourceName.toLowerCase() === params.rLinkResourceName.toLowerCase()) {
      const keyName = String(record.val(params.keyType) ?? '').split('KEY:')[1] ?? '';
      const dataSource = String(record.val(params.rLinkResourceField) ?? '');
      this.fetch(keyName, record.val(params.keyValue), dataSource, 'Activity Plan');
    } else if (record.val(params.geometryField)) this.launch(record);
    else this.fetch(params.featureKeyField, record.val(params.featureKeyField), resourceName, 'feature');
  }

  private report(reason: string, notice = reason): void {
    error(reason);
    showToast(notice, { header: this.label });
  }

  /** Fetches the record and shows the way to it. */
  private fetch(keyName: string, keyValue: unknown, dataSource: string, kind: string): void {
    const reason = `Unable to query for ${kind} record`;
    const connection = connectionOf(dataSource, this.connectionId);
    if (!connection) {
      this.report(reason);
      return;
    }
    // On a weak line people tap again. Only the newest answer leads anywhere.
    this.endNotice();
    const endNotice = tellWhenSlow('Looking for the next job…', this.label);
    this.endNotice = endNotice;
    const finish = (goOn: () => void) => {
      if (this.endNotice !== endNotice) return;
      endNotice();
      goOn();
    };
    const take = (answer: ServerJSON) => {
      const record = JSON2RecordSet(answer, undefined, dataSource)?.[0]?.getByIndex(0);
      if (record) this.launch(record);
      else this.report(reason);
    };
    connection.getJson(
      'getbykey.aspx',
      { keyName, keyValue, dataSource },
      (answer) => finish(() => take(answer)),
      (failure) => finish(() => this.report(`${reason}: ${errorMessage(failure)}`)),
    );
  }

  private launch(record: DataRecord): void {
    const fix = GeoLocationManager.getCurrentLocation();
    const destination = destinationOf(record, this.params.geometryField);
    if (!destination) {
      this.report('The next job has no geometry', 'This job has no place on the map.');
      return;
    }
    if (!isRealFix(fix)) {
      this.report(
        'There is no position to start from',
        'Your position is not known yet. Try again in a moment.',
      );
      return;
    }
    navigateTo(destination, [fix.coords.latitude, fix.coords.longitude]).then(
      () => showToast('Launching navigation app...', { header: this.label }),
      (failure) => this.report(`Error calling navigation plugin: ${failure.message}`),
    );
  }
}
