/**
 * What a design tool learns of the tasks: their parameters, in the manner of a JSON schema. Outside tools read the entries as they
 * stand, with their members in this order.
 */

interface PropertyDescription {
  type: 'string' | 'object';
  /**
   * A preset, such as the class name or the 1 of `minRecords`. It can't be an object, so
   * structured presets are written as JSON text.
   */
  value?: string | number;
  /** How it is edited. */
  widgetType?: 'DisplayOnly' | 'TextBox';
  /**
   * Leaving it out is not the same as false for whoever reads the entry: the member is then
   * missing altogether.
   */
  required?: boolean;
  /**
   * Only false can be written here. A parameter that may be edited leaves the member out.
   */
  editable?: false;
  /**
   * Pairs with `enumName` by position, 'LOCAL' with 'Local Connection', so both lists need the
   * same length and order.
   */
  enum?: string[];
  /** What the user reads in place of each allowed value. */
  enumName?: string[];
  isAdvanced?: true;
}

/**
 * The finished form that `describe` builds from an `Entry`. Its members are what outside tools
 * see, so a new or renamed one changes what they read.
 */
export interface TaskDescription {
  name: string;
  label: string;
  description: string;
  className: string;
  'x-bpmnTaskType'?: 'ServiceTask';
  /**
   * The inner `type` is missing where the entry sets `hasPlainParameters`, so a reader can't count
   * on it.
   */
  inputParams: { type?: 'object'; properties: Record<string, PropertyDescription> };
  /** The kind of result that the task hands on. */
  outputResponse: { type: 'object' | 'geometry' | 'null' };
}

/**
 * The short form in which a task is written down. It holds only what sets the task apart, and
 * `describe` adds the class name and the parameters that the tasks share.
 */
interface Entry {
  label: string;
  /** Stands in the one-line description. */
  about?: string;
  /**
   * Leaves 'x-bpmnTaskType' out of the description, as for the input form and the map.
   */
  isManual?: true;
  /**
   * Makes `ConnectionId` required. When this is left out, the description still says `required:
   * false`.
   */
  needsConnection?: boolean;
  /**
   * These follow the shared parameters. One named like a shared parameter would replace its
   * content but keep its earlier position.
   */
  properties: Record<string, PropertyDescription>;
  output: TaskDescription['outputResponse']['type'];
  /**
   * Leaves out the `type` of `inputParams`.
   */
  hasPlainParameters?: true;
}

/**
 * Writes the members in the order in which tools read them. Spreading a false value adds nothing,
 * so a flag removes its member instead of leaving it undefined. For 'ModalMap' the class name
 * becomes 'Qel.Cookbook.Stator.ModalMap', the task type is missing, and `ConnectionId` is not
 * required because the entry doesn't ask for a connection.
 */
function describe(name: string, entry: Entry): TaskDescription {
  const { label, about = 'Input Validator', isManual, needsConnection, properties, output } = entry;
  const className = `Qel.Cookbook.Stator.${name}`;
  return {
    name,
    label,
    description: `JSON Schema DTC for client-side ${about} workflow component`,
    className,
    ...(!isManual && { 'x-bpmnTaskType': 'ServiceTask' as const }),
    inputParams: {
      ...(!entry.hasPlainParameters && { type: 'object' as const }),
      properties: {
        ClassName: {
          type: 'string',
          value: className,
          widgetType: 'DisplayOnly',
          required: true,
          editable: false,
        },
        InputData: { type: 'string', required: false },
        ConnectionId: {
          type: 'string',
          enum: ['LOCAL', 'MX'],
          enumName: ['Local Connection', 'Remote Connection'],
          required: needsConnection === true,
          isAdvanced: true,
        },
        ...properties,
      },
    },
    outputResponse: { type: output },
  };
}

/**
 * Several entries share this one object and the next. An entry that needs more spreads it into a
 * new object, since a change made here shows in each of them.
 */
const optional: PropertyDescription = { type: 'string', required: false };
const needed: PropertyDescription = { type: 'string', required: true };

/**
 * Turned into text because a preset `value` holds only a string or a number.
 */
const MAP_LAYERS = JSON.stringify({
  Layer: [
    {
      className: 'Qel.Layer.LeafletOfflineTileLayer',
      options: {
        minZoom: 10,
        maxZoom: 21,
        maxNativeZoom: 17,
        zIndex: 2,
        mbTileFileName: 'basemap.mbtiles',
        serverUrl: '',
      },
    },
    {
      className: 'Qel.Layer.LeafletBingTileLayer',
      options: { type: 'AerialWithLabels', minZoom: 1, maxZoom: 21, maxNativeZoom: 19, resuseTiles: true },
    },
  ],
});

/**
 * The key is used three times: as the key in `DTC`, as `name`, and as the end of `className`.
 * Renaming one therefore changes the class that the description names.
 */
const ENTRIES: Record<string, Entry> = {
  InputValidator: {
    label: 'Input Validator',
    isManual: true,
    needsConnection: true,
    properties: {
      InputValidatorPath: { type: 'string', widgetType: 'TextBox' },
      FormTitle: optional,
      showFields: { ...optional, isAdvanced: true },
      hideFields: { ...optional, isAdvanced: true },
    },
    output: 'object',
  },
  ModalMap: {
    label: 'Modal Map',
    about: 'Modal Map',
    isManual: true,
    properties: {
      ModalMapBinding: { ...needed, widgetType: 'DisplayOnly', isAdvanced: true, value: MAP_LAYERS },
    },
    output: 'geometry',
  },
  QueryWrapper: {
    label: 'Query Wrapper',
    needsConnection: true,
    properties: {
      Service: { type: 'string', value: 'getbykey', widgetType: 'DisplayOnly', required: true },
      Query: { type: 'string' },
      ResourceName: needed,
      minRecords: { ...optional, value: 1, isAdvanced: true },
    },
    output: 'object',
  },
  CreateRecordWrapper: {
    label: 'Create Record',
    about: 'Create Record Wrapper',
    properties: { ResourceName: needed, Fields: { type: 'object', required: false } },
    output: 'object',
  },
  ShowInSurfaceCommand: {
    label: 'Show In Surface',
    properties: { SurfaceName: { ...needed, isAdvanced: true }, ResourceName: needed },
    output: 'null',
  },
  TransactRecord: {
    label: 'Transact Record',
    hasPlainParameters: true,
    properties: {
      IncludeGeometry: {
        type: 'string',
        enum: ['true', 'false'],
        enumName: ['True', 'False'],
        required: true,
      },
      operation: { type: 'string', value: 'Insert', widgetType: 'DisplayOnly' },
    },
    output: 'null',
  },
  TransformRecordWrapper: {
    label: 'Transform Record',
    about: 'Transform Record Wrapper',
    needsConnection: true,
    properties: {
      FieldsToTransform: needed,
      ValuesToInsert: optional,
      FieldDestinations: optional,
      UseNewRecord: optional,
    },
    output: 'object',
  },
};

/** By component name. */
export const DTC: Record<string, TaskDescription> = Object.fromEntries(
  Object.entries(ENTRIES).map(([name, entry]) => [name, describe(name, entry)]),
);
