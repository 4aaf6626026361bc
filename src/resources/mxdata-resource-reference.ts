import { type ProcessorDescriptor, writeProcessors } from './processors.ts';
import { resourceElementStart } from './resource-element.ts';
import { type ReferenceSetting, type ReferenceStyle, ResourceReference } from './resource-reference.ts';

/** How features lie to a geometry that includes or excludes them. */
export const SpatialOperations = {
  INTERSECTS: '$intersects',
  WITHIN: '$within',
  OVERLAPS: '$overlaps',
  TOUCHES: '$touches',
} as const;

export type SpatialOperation = (typeof SpatialOperations)[keyof typeof SpatialOperations];

/** The reference of a layer whose image the data service makes of queried records, in steps that the client names. */
export class MXDataResourceReference extends ResourceReference {
  declare _recordProcessors: ProcessorDescriptor[];
  declare inclusionGeometryOperation: SpatialOperation;

  override _setDefaults(): void {
    super._setDefaults();
    this._recordProcessors = [];
    this.inclusionGeometryOperation = SpatialOperations.INTERSECTS;
  }

  override attr<Name extends string>(property: ReferenceSetting<Name>, value?: any): any;
  override attr(property: string, value?: any): any {
    if (property === 'hotspotId') return undefined;
    if (property !== 'recordProcessors') return super.attr(property, value);
    if (value === undefined) return this._recordProcessors;
    this._recordProcessors = value;
    this._observers.notify('onPropertyChange', { sender: this, property, val: value });
    return super.attr(property, value);
  }

  /** There is no default path: without a style of its own the layer is drawn as its processors say. */
  override getCurrentStyle(trueConditions?: string[] | null, allowNull?: boolean): ReferenceStyle | null {
    if (!trueConditions?.length) return this.attr('style');
    return super.getCurrentStyle(trueConditions, allowNull);
  }

  override _load(...args: Parameters<ResourceReference['_load']>): void {
    super._load(...args);
    this.hotspotPreference = false;
  }

  override _getRootNode(): string {
    return resourceElementStart(this, 'Qel.Layer.MXDataResourceReference');
  }

  override _getProcessorsXml(): string {
    return '';
  }

  override _getStateXml(): string {
    return writeProcessors(this._recordProcessors);
  }
}

// Its style documents can't be edited; callers ask whether there is such an operation.
Object.assign(MXDataResourceReference.prototype, { getSld: undefined, setSld: undefined });
