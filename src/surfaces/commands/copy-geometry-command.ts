/*
 * Copies the geometry of one record to a new record on another layer, by reference: the new record
 * carries a row action that says by which key the source is found. Control runs from the object
 * that getRTC returns through the question for the destination to the check of the layer, the
 * making of the record and its storing. The question's answers are written back into the shared
 * params, which all later steps read. The record is stored at once or through a configured form,
 * and either way can end in finish, which refreshes the map, or in fail, which reports the reason.
 */
import { SurfaceTransformer } from '../../cards/transformer/first-transformer.ts';
import { AbstractCommand } from '../../commands/base/abstract-command.ts';
import type { ParameterControl } from '../../commands/base/parameter-controls.ts';
import { ParameterDialog } from '../../commands/base/parameter-dialog.ts';
import { registryFor } from '../../commands/base/parameter-file.ts';
import type { CommandParameters } from '../../commands/base/parameters.ts';
import {
  enteredMembers,
  keyMembers,
  QuestionControl,
  type StoredConfiguration,
} from '../../commands/base/question-control.ts';
import { changeAndClose } from '../../edits/operation-groups.ts';
import { errorMessage } from '../../foundation/connection/types.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { Resources, resourceKey } from '../../foundation/registries/resources.ts';
import { callSafely } from '../../foundation/util/call-safely.ts';
import { clone } from '../../foundation/util/copies.ts';
import { error } from '../../foundation/util/log.ts';
import { fieldReplace, isTrue, resolveFolderAliases } from '../../foundation/util/texts.ts';
import { type Dialog, openDialog } from '../../platform/widgets/dialog.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import type { Record as DataRecord } from '../../records/record.ts';
import type { RecordSet } from '../../records/record-set.ts';
import { GetByKeyRowAction } from '../../records/row-actions.ts';
import { GeometryType } from '../../resources/metadata.ts';
import { Resource } from '../../resources/resource.ts';
import { type Contents, fill } from '../classic/chrome.ts';
import { drawTypeFor, symbologyFor } from './copy-symbology.ts';

/**
 * Common stem of two forms: "_DTC" is appended for configuring the command, "_RTC.XML" for the
 * question asked when it runs.
 */
const FILE = 'INPUTVALIDATOR_QEL_TOOLKIT_COMMANDS_COPYGEOMETRYCOMMAND_MERIDAXDASHBOARD';

/** Types of geometry by the numbers that records carry: 1 to 3 single, 4 to 6 with several parts. */
const GEOMETRY_TYPES: Record<string, number> = {
  1: GeometryType.POINT,
  2: GeometryType.LINESTRING,
  3: GeometryType.POLYGON,
  4: GeometryType.POINT,
  5: GeometryType.LINESTRING,
  6: GeometryType.POLYGON,
  7: GeometryType.HYBRID,
};

/** The return geometry type under which a point comes of whatever is there. */
const AS_POINT = 3;

interface CopyParameters extends CommandParameters {
  /** The layer that gets the new record. */
  DestinationResourceName?: string;
  /** "TRUE": the record's other fields are copied too, but for the excluded ones (names joined by ","). */
  CopyFields?: string;
  CopyFieldsExclude?: string;
  /**
   * May be text or a number, so it is parsed wherever it is read. A missing value parses to NaN,
   * which matches no type and is not passed on.
   */
  ReturnGeoType?: string | number;
  /** "TRUE": nothing is asked when the layer is known. */
  HideUI?: string;
  /** "TRUE": the new record is stored without a form for its fields. Both spellings are configured. */
  SuppressEditForm?: string;
  SupressEditForm?: string;
  /** Called after each refresh of a map layer that shows the new record. */
  SuccessCallback?: () => void;
}

/**
 * Makes a record on another layer with the geometry of this one. The data service copies it when it writes the new
 * record, so that large geometries never travel through the device.
 */
export class CopyGeometryCommand extends AbstractCommand<CopyParameters> {
  protected override getDefaultParameters(): CopyParameters {
    return { ResourceName: '', ConnectionId: '', KeyFields: '', KeyValues: '' };
  }

  override isEnabled(): boolean {
    // Needs a source layer and a map, and is off in the app version "mobile".
    const { map, appVersion } = this.context;
    return Boolean(this.params.ResourceName && map) && appVersion !== 'mobile';
  }

  override getName(): string {
    return this.label || 'COPYGEOMETRYCOMMAND';
  }

  override getRequiredFields(): string[] {
    // These are the fields that copy and makeRecord read from the source record; without them its
    // type and look could not be carried over.
    return ['_GEO_TYPE', 'DRAW_TYPE', '_SYMBOLOGY'];
  }

  override getDTC(): QuestionControl {
    return new QuestionControl(this, {
      file: `${FILE}_DTC`,
      title: 'Copy Geometry Command',
      configure: configurationOf,
    });
  }

  override getRTC(): ParameterControl {
    // Only load starts work. The submit, cancel and default handlers are empty because the dialog
    // opened by load continues the copy through its own callback.
    return {
      className: 'Custom',
      html: null,
      // Only the first record of the first record set is copied; with none, the source is
      // undefined and the user is told so.
      load: (source?: any) => this.askForDestination(source?.record?.[0]?.getByIndex(0)),
      getUserInput: () => this.userInput,
      setUpCommand: (params) => Object.assign(this.params, params),
      handleOnCancel() {},
      handleOnSubmit() {},
      handleOnDefault() {},
    };
  }

  override _execute(rows?: unknown, recordSets?: RecordSet[]): void {
    // Goes through the same load as a caller of getRTC, so both ways ask and copy alike.
    this.getRTC().load({ row: rows, record: recordSets } as any);
  }

  private tell(message: string): void {
    showToast(message, { header: this.label });
  }

  private askForDestination(source: DataRecord | undefined): void {
    const { params } = this;
    if (!source) {
      this.tell('There is no record to copy.');
      return;
    }
    // HideUI alone is not enough: without a destination there would be nothing to copy to, so the
    // dialog still opens.
    if (isTrue(params.HideUI) && params.DestinationResourceName) {
      this.copy(source);
      return;
    }
    const registry = registryFor(this);
    const folders = registry?.getObjectByName(ApplicationObjectNames.KNOWN_FOLDER_LOCATIONS);
    // The form knows these values by upper-case names, so they are renamed here and back again in
    // the callback.
    const { DestinationResourceName: DESTINATION_RESOURCE_NAME, CopyFields: COPY_FIELDS } = params;
    new ParameterDialog(
      `${folders?.APP}/Transformers/${FILE}_RTC.XML`,
      null,
      'USER_PREFERENCES',
      { DESTINATION_RESOURCE_NAME, COPY_FIELDS },
      this.label || 'Copy Geometry',
      'OK',
      registry,
      (entered) => {
        // Kept for getUserInput. The params have to be set before copy runs, since it takes the
        // destination from them.
        this.userInput = entered;
        params.DestinationResourceName = entered.DESTINATION_RESOURCE_NAME;
        params.CopyFields = String(entered.COPY_FIELDS);
        this.copy(source);
      },
    );
  }

  private copy(source: DataRecord): void {
    const { params } = this;
    // Confirming the dialog without a layer ends here, with no record made.
    if (!params.DestinationResourceName) return;
    const destination = this.findDestination(params.DestinationResourceName);
    destination.loadResourceMetadata((metadata) => {
      if (!metadata) {
        this.tell('This layer could not be read. Check the connection and try again.');
        return;
      }
      const permissions = String(metadata.Permissions ?? '');
      // A _GEO_TYPE of "5" gives LINESTRING, the same as "2". An empty or unknown value gives
      // NONE.
      const type = GEOMETRY_TYPES[Number.parseInt(source.val('_GEO_TYPE'), 10)] ?? GeometryType.NONE;
      const wanted = destination.getGeometryType();
      // A HYBRID layer takes every type. A point layer also takes lines and polygons if
      // ReturnGeoType is 3, since a point is then derived from them; otherwise the types must be
      // equal.
      const isCompatible =
        wanted === GeometryType.HYBRID ||
        wanted === type ||
        (wanted === GeometryType.POINT && Number.parseInt(String(params.ReturnGeoType), 10) === AS_POINT);
      // Empty permissions count as no restriction. "RW" passes because it contains a w, while "R"
      // is refused.
      if (permissions && !/w/i.test(permissions)) this.tell('You do not have write access to this layer.');
      else if (!isCompatible) this.tell('Source geometry and destination layer are incompatible.');
      else this.store(this.makeRecord(source, type, destination), destination);
    });
  }

  private findDestination(resourceName: string): Resource {
    const id = this.params.ConnectionId ?? '';
    const name = resolveFolderAliases(resourceName, Connections[id], this.context.applicationObjects);
    // A resource already registered under this name and connection is reused; otherwise one is
    // created with its name in upper case.
    const known = Resources[resourceKey(name, id)];
    return known ?? new Resource(name.toUpperCase(), id, null, { useStagingFolder: true });
  }

  private makeRecord(source: DataRecord, type: number, destination: Resource): DataRecord {
    const { params } = this;
    const { applicationObjects } = this.context;
    const folders = applicationObjects.getObjectByName(ApplicationObjectNames.KNOWN_FOLDER_LOCATIONS);
    // The host and version of the look-up come from the connection under resourceConnectionId,
    // while the destination is found under ConnectionId.
    const connection: any = Connections[params.resourceConnectionId ?? ''];
    const returnGeoType = Number.parseInt(String(params.ReturnGeoType), 10);
    // Describes the source by key instead of holding its data. returnGeoType is left out when it
    // is 0 or not a number, because spreading such a value adds no member.
    const look = new GetByKeyRowAction({
      keyFields: params.KeyFields,
      keyValues: params.KeyValues,
      datasource: fieldReplace(params.ResourceName ?? '', folders),
      ...(returnGeoType && { returnGeoType }),
      host: `${connection?.getHostName?.() ?? ''}/`,
      activeVersionId: connection?.getTransactionClient?.()?.getVersionId(),
      copyFields: isTrue(params.CopyFields),
      excludeFields: params.CopyFieldsExclude,
    });
    const record = destination.getNewRecord();
    // The field gets a reference into the row action, not coordinates. It means something only
    // together with the action attached on the next line.
    record.val('GEOMETRY', look.getFieldReferenceName('GEOMETRY'));
    record.val(GetByKeyRowAction.QEL_ROW_ACTION_FIELD, [look]);

    const hasDrawType = destination.hasField('DRAW_TYPE');
    if (destination.hasField('_SYMBOLOGY')) {
      const own = source.val('_SYMBOLOGY');
      // The source's own symbology wins. A default for the type is used only if the destination
      // has a DRAW_TYPE field too.
      const symbology = own || (hasDrawType ? symbologyFor(type, applicationObjects) : null);
      if (symbology) record.val('_SYMBOLOGY', symbology);
    }
    const drawType = source.val('DRAW_TYPE') || drawTypeFor(type);
    // Comparing with null lets a draw type of 0 through, which a plain truth test would drop.
    if (hasDrawType && drawType != null) record.val('DRAW_TYPE', drawType);
    for (const [name, value] of Object.entries(params)) {
      // A parameter "fieldCopy::NAME" with value "A" sets NAME to "A". Names without a field or
      // with a third part, such as "fieldCopy::A::B", are passed over. Running last, these values
      // replace those set above.
      const [prefix, field, ...others] = name.split('::');
      if (prefix.startsWith('fieldCopy') && field && others.length === 0) record.val(field, value);
    }
    return record;
  }

  private store(record: DataRecord, destination: Resource): void {
    const { SuppressEditForm, SupressEditForm } = this.params;
    // Either spelling is enough to skip the form.
    if (isTrue(SuppressEditForm) || isTrue(SupressEditForm)) this.storeAtOnce(record, destination);
    else this.openForm(record, destination);
  }

  private storeAtOnce(record: DataRecord, destination: Resource): void {
    // Without a transaction client the connection can't store anything, so this fails before the
    // record is added.
    if (!destination.connectionObj?.getTransactionClient?.()) {
      this.fail(new Error('This layer takes no changes.'));
      return;
    }
    changeAndClose(
      [record],
      () => destination.addRecord(record),
      (failure, isWaiting) => {
        // Three outcomes: a failure is reported, a waiting edit is only announced, and a finished
        // one refreshes the map. While the edit waits, no layer is refreshed.
        if (failure !== undefined) this.fail(failure);
        else if (isWaiting) this.tell('The copy will be made when there is a network again.');
        else this.finish(destination);
      },
    );
  }

  /** The form is configured; it stores the record itself, and tells how that ended. */
  private openForm(record: DataRecord, destination: Resource): void {
    const { applicationObjects } = this.context;
    // Declared ahead of the callbacks because they close the dialog, which exists only after the
    // form's markup has arrived.
    let dialog: Dialog | undefined;
    // Works on a clone, so that the callbacks and the context object don't end up in the command's
    // own params.
    const params = {
      ...clone(this.params),
      editAttributesTransactionComplete: () => this.finish(destination, dialog),
      editAttributesTransactionFailed: (failure?: unknown) => this.fail(failure, dialog),
      applicationContextObject: applicationObjects,
    };
    const show = (markup: unknown) => {
      // Without markup the problem is logged; the user hears of it only if no form is open yet.
      if (!markup) {
        error(`CopyGeometryCommand: there is no form for ${destination.getResourceName()}`);
        if (!dialog) this.tell('The form for the copy could not be loaded. Nothing was copied.');
        return;
      }
      // Once a form is open, further markup is ignored, so a repeated call can't open a second
      // dialog over what the user is entering.
      if (dialog) return;
      const content = document.createElement('div');
      fill(content, markup as Contents);
      const title = this.label || 'Edit Attributes';
      dialog = openDialog({ title, content, width: 'auto', height: 500, maxHeight: 600 });
    };
    SurfaceTransformer.transform(record, destination, 'EditForm', show, params, 'RecordTransformer');
  }

  /** Shows the new record wherever its layer is on the map. */
  private finish(destination: Resource, dialog?: Dialog): void {
    // Compared in lower case, since findDestination may have turned the name into upper case while
    // the map's layers keep their own spelling.
    const name = destination.getResourceName().toLowerCase();
    for (const layer of this.context.map?.qelLayers ?? []) {
      const references = layer.getResourceReferences();
      if (!references.some((reference) => reference.getResourceName()?.toLowerCase() === name)) continue;
      layer.refresh();
      // Runs once per matching layer: two layers showing the destination call it twice, and none
      // means it isn't called.
      callSafely(this.params.SuccessCallback);
    }
    // Closes the form even if no layer on the map matched; after storing at once there is no
    // dialog to remove.
    dialog?.remove();
  }

  private fail(failure: unknown, dialog?: Dialog): void {
    const reason = errorMessage(failure);
    error(`CopyGeometryCommand: ${reason}`);
    // The reason goes on a second line if there is one; otherwise the sentence just ends with a
    // full stop.
    const message = 'Copy Geometry has encountered an error';
    this.tell(reason ? `${message}:\r\n${reason}` : `${message}.`);
    dialog?.remove();
  }
}

/**
 * Turns the answers of the configuration form into what is stored. An empty ResourceName becomes
 * an expression on the record, so the command follows whichever record it is used on.
 */
function configurationOf(entered: CommandParameters): StoredConfiguration {
  // Whichever spelling was entered is stored as SuppressEditForm, and nothing is stored when both
  // are empty.
  const form = entered.SuppressEditForm || entered.SupressEditForm;
  return {
    Label: entered.Label || 'Copy Geometry',
    Description: entered.Description || '',
    ResourceName: entered.ResourceName || { eval: 'record.getResourceName()' },
    ...keyMembers(entered),
    Fields: entered.Fields || '*',
    ...enteredMembers(entered, [
      'Links',
      'MaxRecords',
      'OrderBy',
      'SortDir',
      'DestinationResourceName',
      'CopyFields',
      'HideUI',
      'CloseWindow',
    ]),
    ...(form && { SuppressEditForm: form }),
  };
}
