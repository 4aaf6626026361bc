/*
 * Builds the dialog in which the command that opens an address is configured: boxes for label,
 * description and address, and a picker that writes placeholders into the address. Loading runs
 * the template, fills its two places and opens the dialog; OK submits the form, and the checked
 * entries are handed to the command. They are saved and announced if the command then counts as
 * configured, otherwise a second dialog says that they are invalid.
 */
import { compileTemplate, precompiledTemplates } from '../../cards/templates/engine.ts';
import { toElements } from '../../cards/templates/markup.ts';
import { Templates } from '../../cards/templates/templates.ts';
import { DesignTimeControl } from '../../commands/base/parameter-controls.ts';
import type { CommandParameters } from '../../commands/base/parameters.ts';
import { error } from '../../foundation/util/log.ts';
import { type Dialog, openDialog } from '../../platform/widgets/dialog.ts';
import { checkEntries } from '../../platform/widgets/missing-entries.ts';
import { showToast } from '../../platform/widgets/toast.ts';
import { Resource } from '../../resources/resource.ts';
import { FieldPickerComponent } from '../field-picker/field-picker-component.ts';
import { FieldPickerUI } from '../field-picker/field-picker-ui.ts';
import type { OpenUrl } from './open-url.ts';

// The key is in lower case because load lowers templateName before it asks for the template. Both
// ids are looked up in open, which fails without them.
precompiledTemplates.set(
  'openurldtc',
  compileTemplate('<div><div id="openUrl_div_textbox"></div><div id="openUrl_div_widget"></div></div>'),
);

/** Fields of the picker that are none of the record. */
const SPECIAL_FIELDS: Record<string, string> = {
  'MAPCENTER.LATITUDE': '{{mapCenter.LATITUDE}}',
  'MAPCENTER.LONGITUDE': '{{mapCenter.LONGITUDE}}',
  MX_CANDY: '{{MX_CANDY}}',
};

/**
 * A stored description with this text counts as none, and its box starts out empty.
 */
const NO_DESCRIPTION = 'Not Available';

type TextControl = HTMLInputElement | HTMLTextAreaElement;

/**
 * Returns the control itself, though it already sits in a label within a column. The caller gets
 * the column back with closest('.columns'), so that class name has to stay.
 */
function makeTextBox(label: string, value: string, isRequired: boolean, isLong = false): TextControl {
  const control = document.createElement(isLong ? 'textarea' : 'input');
  control.value = value;
  control.required = isRequired;
  const name = document.createElement('label');
  name.classList.toggle('is-required', isRequired);
  name.append(label, control);
  const column = document.createElement('div');
  column.className = 'columns';
  column.append(name);
  return control;
}

/** Lets a configuration tool write the template of the address, with a list of the fields that can stand in it. */
export class OpenUrlControl extends DesignTimeControl {
  private input: CommandParameters = {};

  constructor(private readonly openUrl: OpenUrl) {
    super(openUrl);
  }

  override getUserInput(): CommandParameters {
    return this.input;
  }

  override load(): void {
    const { templateName, context } = this.openUrl;
    Templates.runTemplate(templateName.toLowerCase(), null, null, context.mapName, (markup) => {
      try {
        // Missing markup becomes an empty text, in which open finds no place for the form; the
        // error ends in the toast below.
        this.open(toElements((markup ?? '').replace(/>\s+</g, '><').trim()));
      } catch (failure) {
        error(`Could not create the uiElement for OpenUrl command. Error: ${failure}`);
        showToast('There was a problem setting up the "OpenUrl" command.');
      }
    });
  }

  private open(content: DocumentFragment): void {
    const { params, commandLabel } = this.openUrl;
    const { Description = '' } = params;
    const label = makeTextBox('Label', commandLabel ?? '', true);
    const description = makeTextBox(
      'Description',
      Description === NO_DESCRIPTION ? '' : Description,
      false,
      true,
    );
    const url = makeTextBox('Url', params.Url ?? '', true);
    url.placeholder = 'http://';
    const form = document.createElement('form');
    form.className = 'row';
    // The browser's own check would stop requestSubmit before the submit event, and checkEntries
    // would never run.
    form.noValidate = true;
    form.append(' = Required Field', ...[label, description, url].map((box) => box.closest('.columns')!));
    content.querySelector('#openUrl_div_textbox')!.append(form);
    this.addPicker(content.querySelector('#openUrl_div_widget')!, url);

    const dialog = openDialog({
      title: commandLabel || 'Open Url',
      content: content.firstElementChild!,
      width: 'auto',
      height: 'auto',
      buttons: [{ label: 'Cancel' }, { label: 'OK', isMain: true, onPress: () => form.requestSubmit() }],
    });
    // OK arrives here through requestSubmit, which fires this event where submit() would not.
    // Without preventDefault the browser would send the form and leave the page.
    form.addEventListener('submit', (event) => {
      event.preventDefault();
      if (checkEntries(form))
        this.submit({ Label: label.value, Description: description.value, Url: url.value }, dialog);
    });
  }

  private addPicker(place: HTMLElement, url: TextControl): void {
    const { ResourceName, record, ConnectionId } = this.openUrl.params;
    // A configured ResourceName goes before that of the record. With neither, no resource is
    // looked up and the picker gets null.
    const name = ResourceName || record?.getResourceName();
    const resource = name ? Resource.getResource(name, ConnectionId ?? '') : null;
    const component = new FieldPickerComponent(resource, { furtherFields: Object.keys(SPECIAL_FIELDS) });
    const list = document.createElement('div');
    const title = document.createElement('h3');
    title.textContent = 'Add a Field';
    const picker = new FieldPickerUI(list);
    let chosen = '';
    // Replaces the selected text of the address: APN goes in as {{record.APN}}, MX_CANDY as
    // {{MX_CANDY}}. 'end' leaves the cursor behind the insertion, so a second pick follows the
    // first.
    const add = () => {
      if (chosen)
        url.setRangeText(SPECIAL_FIELDS[chosen] ?? `{{record.${chosen}}}`, ...selectionOf(url), 'end');
    };
    const again = document.createElement('button');
    again.type = 'button';
    again.className = 'button';
    again.textContent = 'Add Field';
    // Puts the chosen field in once more, without a change of selection in the list.
    again.addEventListener('click', add);
    // One field at a time, because chosen holds a single name. The callbacks are added before
    // component.init() at the end, so that none of them comes too late.
    component.onInit.addCallback((choice) => picker.onInit({ ...choice, maxFields: 1 }));
    picker.selectionChanged.addCallback((field) => {
      chosen = field;
      add();
    });
    place.append(title, list, again);
    component.init();
  }

  private submit(input: CommandParameters, dialog: Dialog): void {
    // Has to come first, as handleOnSubmit takes the entries from this field.
    this.input = input;
    this.handleOnSubmit();
    dialog.close();
  }

  override handleOnSubmit(): void {
    const { openUrl } = this;
    this.setUpCommand(this.input);
    // The check reads the command's own params, so setUpCommand must have handed the entries over
    // before.
    if (openUrl.isConfigured(openUrl.params)) {
      this.saveCommandState(openUrl.params);
      openUrl.dtcLoaded._notify(openUrl.params);
      return;
    }
    openDialog({
      title: 'Invalid Input',
      content: 'Theese parameters are invalid. Would you like to use the default parameters?',
      buttons: [{ label: 'Cancel' }, { label: 'OK', isMain: true }],
    });
  }
}

/** The selection is kept while the field has lost the cursor. */
function selectionOf({ selectionStart, selectionEnd, value }: TextControl): [start: number, end: number] {
  // Inputs of some types report null for their selection; both ends then fall behind the last
  // character, and the field is appended.
  return [selectionStart ?? value.length, selectionEnd ?? value.length];
}
