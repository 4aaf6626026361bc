/*
 * Opens a dialog in which the user picks and labels the fields for a layer's tooltips, and writes
 * the choice to the resource reference. chosenFields reads the stored settings into the picker,
 * and tooltipSettings turns the picker's result back into them. On OK, apply stores the settings
 * and closes at once if the layer has already loaded the fields; otherwise redraw makes the layers
 * load again, and the dialog stays open until the first watched one has been drawn.
 */
import { AbstractCommand } from '../../commands/base/abstract-command.ts';
import type { CommandParameters } from '../../commands/base/parameters.ts';
import { registryOf } from '../../foundation/registries/application-objects.ts';
import { error } from '../../foundation/util/log.ts';
import { TileJsonLayer } from '../../map/layers/utf-grid/tile-json-layer.ts';
import type { IMapLayer } from '../../map/object/map-layer.ts';
import type { KeyMatch, QelMap } from '../../map/object/types.ts';
import { type Dialog, openDialog } from '../../platform/widgets/dialog.ts';
import { ValueMap } from '../../records/field-table.ts';
import { Resource } from '../../resources/resource.ts';
import type { CalculatedTooltipField, ResourceReference } from '../../resources/resource-reference.ts';
import { DEFAULT_FIELDS } from '../../streaming/layer/field-list.ts';
import { StreamingFeatureLayer } from '../../streaming/layer/streaming-feature-layer.ts';
import { type ChosenField, FieldPickerComponent } from '../field-picker/field-picker-component.ts';
import { FieldPickerUI, type PickedField } from '../field-picker/field-picker-ui.ts';

const PICKER = 'EditTooltipFieldPicker';
/**
 * Marks a field whose text is calculated from a label and a value. tooltipSettings adds it and
 * chosenFields cuts it off, so both must use the same ending.
 */
const CALCULATED = '_CALC';
/**
 * Also used when MaxFields is missing, zero or not a number.
 */
const MAX_FIELDS = 10;

/** Highlighting is no layer of its own. */
const MARKING_LAYERS = ['hilite', 'select'];

interface EditTooltipParameters extends CommandParameters {
  MaxFields?: number | string;
}

/** A text literal in which nothing can be read as a part of the expression, such as a field that it reads. */
const literal = (text: string) =>
  JSON.stringify(text).replace(/[().]/g, (sign) => `\\u00${sign.charCodeAt(0).toString(16)}`);

function labelledField(name: string, label: string): CalculatedTooltipField {
  const value = `return ${literal(label)} + ': ' + String(record.val(${JSON.stringify(name)}));`;
  return { fields: name, label, value };
}

/** The chosen fields as the layer keeps them. */
export function tooltipSettings(chosen: PickedField[]): {
  tooltipFields: string;
  tooltipCalcFields: ValueMap<CalculatedTooltipField> | null;
} {
  const calculated = new ValueMap<CalculatedTooltipField>();
  const names = chosen.map(({ name, unformattedLabel }) => {
    // A field without a label, or with only blanks, keeps its plain name and gets no calculated
    // entry.
    if (!unformattedLabel.trim()) return name;
    calculated[name + CALCULATED] = labelledField(name, unformattedLabel);
    return name + CALCULATED;
  });
  // OWNER labelled Owner and APN without a label give "OWNER_CALC,APN" with one calculated field.
  // With no labels at all the second part is null, not an empty map.
  return {
    tooltipFields: names.join(','),
    tooltipCalcFields: Object.keys(calculated).length > 0 ? calculated : null,
  };
}

/** The fields that the layer's tooltips show now. */
export function chosenFields({ tooltipFields, tooltipCalcFields }: ResourceReference): ChosenField[] {
  // Splitting an empty string gives one empty name, which the filter removes.
  const names = (tooltipFields ?? '').split(',').filter(Boolean);
  return names.flatMap((name) => {
    const calculated = tooltipCalcFields?.[name];
    if (!calculated) return [{ name }];
    // A calculated field without this ending or without a label cannot be shown as a name with a
    // label, so the picker does not list it.
    if (!name.endsWith(CALCULATED) || !calculated.label) return [];
    return [{ name: name.slice(0, -CALCULATED.length), label: calculated.label }];
  });
}

/** Lets the user choose what the tooltips of a layer tell. */
export class EditTooltipFields extends AbstractCommand<EditTooltipParameters> {
  override isEnabled(): boolean {
    const { resource } = this.params;
    const isMeant = (layer: IMapLayer) => {
      // Only the first reference of a layer decides whether the layer is the one meant.
      const [first] = layer.getResourceReferences();
      if (!first || !resource) return false;
      // The parameter may be a reference, compared by id, or a Resource, compared by identity.
      // Several layers can share a Resource, so there the marking layers must be left out.
      if (!(resource instanceof Resource)) return first.id === resource.id;
      return first.getResource() === resource && !MARKING_LAYERS.includes(String(first.id));
    };
    const hasTooltips = (layer: IMapLayer) =>
      layer instanceof TileJsonLayer || layer instanceof StreamingFeatureLayer;
    return this.context.map?.qelLayers.some((layer) => isMeant(layer) && hasTooltips(layer)) ?? false;
  }

  override exec(target?: { resource?: ResourceReference }): void {
    const reference = target?.resource;
    if (!reference) {
      error('EditTooltipFields: no layer was given');
      return;
    }
    // Gives a reference that has never had tooltip fields an empty list to start from.
    reference.tooltipFields ??= '';
    const host = document.createElement('div');
    host.id = PICKER;
    const component = new FieldPickerComponent(reference.getResource(), {
      fields: chosenFields(reference),
      maxFields: Number(this.params.MaxFields) || MAX_FIELDS,
      overrideFields: reference.fieldPickerFields,
    });
    const hasLabels = !String(this.context.appVersion).startsWith('pro');
    const picker = new FieldPickerUI(host, { headers: { name: true, label: hasLabels } });
    // Connected before component.init is called at the end, so the picker does not miss the first
    // choice.
    component.onInit.addCallback((choice) => picker.onInit(choice));
    // Stays empty until OK is pressed; onClose reads the variable when the dialog closes, so it
    // then ends whatever watch is running.
    let endWatch = () => {};
    openDialog({
      title: 'Edit Tooltip Field',
      content: host,
      minWidth: 150,
      buttons: [
        { label: 'Cancel', id: 'FieldPickerCancelButton' },
        {
          label: 'OK',
          id: 'FieldPickerOKButton',
          isMain: true,
          onPress: (dialog) => {
            endWatch = this.apply(reference, picker.getFields().fields, dialog);
          },
        },
      ],
      onClose: () => endWatch(),
    });
    component.init();
  }

  /** Gives what ends the watch over the layers that are drawn anew. */
  private apply(reference: ResourceReference, chosen: PickedField[], dialog: Dialog): () => void {
    const loaded = String(reference.attr('defaultFields') ?? DEFAULT_FIELDS);
    // An empty list of loaded fields means that nothing is held back, so each field counts as
    // loaded.
    const isLoaded = ({ name }: PickedField) => loaded === '' || loaded.split(',').includes(name);
    const { tooltipFields, tooltipCalcFields } = tooltipSettings(chosen);
    // Stored before any reload, so the layers are drawn with the new settings.
    reference.attr('tooltipFields', tooltipFields);
    reference.attr('tooltipCalcFields', tooltipCalcFields);
    const map = this.context.map;
    if (!map || chosen.every(isLoaded)) {
      dialog.close();
      return () => {};
    }
    // Locked while the layers load, so that the choice cannot be changed or sent a second time.
    for (const button of dialog.element.querySelectorAll<HTMLButtonElement>(
      '#FieldPickerOKButton, #FieldPickerCancelButton, .fieldPickerSelectButton',
    )) {
      button.disabled = true;
      if (button.id === 'FieldPickerOKButton') button.textContent = 'Loading...';
    }
    // References that share properties with this one are reloaded too; ids that the map does not
    // know are left out.
    const ids = [reference.id, ...(reference.shareProps?.targetIds ?? [])];
    const entries = ids.flatMap((id) => map.getByKey('id', id) ?? []);
    return redraw(entries, map, () => dialog.close());
  }
}

/** A layer that tells when it has been drawn. */
interface TellingLayer extends IMapLayer {
  addCallback(eventName: 'onDisplayComplete', callback: () => void): number;
  removeCallback(eventName: 'onDisplayComplete', id: number): void;
}

/** Has the layers load their records anew. Calls back when the first of them has been drawn, or when none is on show. */
function redraw(entries: KeyMatch[], map: QelMap, done: () => void): () => void {
  // Keeps the callback id of each watched layer, so that every watch can be removed again.
  const watches = new Map<TellingLayer, number>();
  const endWatch = () => {
    for (const [layer, id] of watches) layer.removeCallback('onDisplayComplete', id);
    watches.clear();
  };
  // The watches end before done runs, so layers drawn later do not call back again.
  const finish = () => {
    endWatch();
    done();
  };
  for (const entry of entries) {
    const { resourceReference, layer } = entry;
    (resourceReference as { clearCache?(): void }).clearCache?.();
    // A layer with point collision also has entries in the shared display cache, which are removed
    // before it loads anew.
    if (resourceReference.pointCollision)
      registryOf(map)?.getObjectByName('displayCache')?.removeLayer(layer);
    const linked = resourceReference.links?.flatMap(({ ToResource }) => map.getByKey('id', ToResource) ?? []);
    // For a reference with links, the linked layers are watched in place of the entry itself,
    // though it is still the entry's layer that is refreshed.
    for (const watched of resourceReference.links?.length ? linked! : [entry]) {
      const telling = watched.layer as TellingLayer;
      // A hidden layer might never report a drawing. A layer already watched is skipped, as a
      // second id would replace the first, which could then not be removed.
      if (!watched.resourceReference.isVisible(map) || watches.has(telling)) continue;
      watches.set(telling, telling.addCallback('onDisplayComplete', finish));
    }
    // Refreshed after the callbacks are added, so that a quick drawing is not missed.
    layer.refresh();
  }
  // With nothing to wait for, no callback would come and the dialog would stay locked.
  if (watches.size === 0) done();
  return endWatch;
}
