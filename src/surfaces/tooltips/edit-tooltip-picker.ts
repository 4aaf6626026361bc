/*
 * Hands a layer's resource reference to the tooltip picker that the application has registered.
 * The picker is looked up once, when the command is made, while the layer is read from the
 * parameters at each use.
 */
import { AbstractCommand } from '../../commands/base/abstract-command.ts';
import type { CommandParameters } from '../../commands/base/parameters.ts';
import { ApplicationObjectNames } from '../../foundation/registries/application-objects.ts';
import type { ResourceReference } from '../../resources/resource-reference.ts';
import type { CommandContext } from '../../state/application-context.ts';

/** Opens the app's choice of tooltip fields for a layer. */
export class EditTooltipPicker extends AbstractCommand {
  private readonly picker: { load(reference: ResourceReference, recordKey?: string): void } | undefined;

  constructor(params?: CommandParameters | null, context?: CommandContext | null, label?: string) {
    super(params, context, label);
    // A picker registered after this point is not seen; without one, exec does nothing.
    this.picker = this.context.applicationObjects.getObjectByName(ApplicationObjectNames.TOOLTIP_PICKER);
  }

  private get reference(): ResourceReference {
    return this.params.resource as ResourceReference;
  }

  override isEnabled(): boolean {
    // Asks the map for its own entry of the layer, so a layer that is not on the map leaves the
    // command disabled.
    const entry = this.context.map?.getByKey('id', this.reference?.id);
    return entry?.resourceReference.isStateEditable() ?? false;
  }

  override exec(): void {
    this.picker?.load(this.reference);
  }
}
