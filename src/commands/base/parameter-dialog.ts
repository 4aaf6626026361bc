import { isTrue } from '../../foundation/util/texts.ts';
import '../../platform/look/forms.css';
import { getFile } from '../../foundation/connection/files.ts';
import {
  ApplicationObjectNames,
  type ObjectRegistry,
} from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import {
  getChildNodeByName,
  getChildNodesByName,
  getNodeValue,
  getXmlDom,
} from '../../foundation/util/xml.ts';
import { showConfirm } from '../../platform/widgets/alert.ts';
import { openDialog } from '../../platform/widgets/dialog.ts';
import { checkEntries } from '../../platform/widgets/missing-entries.ts';

type Values = Record<string, any>;

interface ParameterDialogSettings {
  /** Path of the parameter file. */
  transformerPath: string;
  userPreferencesPath?: string;
  dialogMode?: string;
  /** The values to begin with. */
  record?: Values | null;
  dialogTitle?: string;
  /** A text or flag; the page behind is out of reach unless this is false. */
  isModal?: unknown;
  okButtonText?: string;
  applicationObjects?: ObjectRegistry;
  /** Gets the entered values by name, once, and only when the user confirms. */
  callback(values: Values): void;
}

type Positional = [
  path: string,
  preferences: unknown,
  preferencesName: string,
  values: Values | null | undefined,
  title: string,
  okButtonText: string,
  registry: ObjectRegistry | undefined,
  callback: (values: Values) => void,
];

/**
 * The dialog in which the parameters of a command are entered. Its file is written as form definitions are: a `Data`
 * element with `Field` elements that have `Name`, `Label`, `Type` ("TextBox", "TextArea", "CheckBox" or "SelectMenu" with
 * `Option` elements) and `Initial`.
 *
 * A value that is an expression has a companion, named like it with "Script" behind, that is "true". The dialog lets the
 * user switch it and gives it back.
 */
export class ParameterDialog {
  private readonly params: ParameterDialogSettings;

  constructor(params: ParameterDialogSettings);
  constructor(...positional: Positional);
  constructor(...given: [ParameterDialogSettings] | Positional) {
    this.params = given.length === 1 ? given[0] : namedParameters(given);
    this.load();
  }

  private load(): void {
    const { transformerPath, applicationObjects } = this.params;
    const connectionId = applicationObjects?.getObjectByName(ApplicationObjectNames.CONNECTION_ID) ?? 'MX';
    getFile(
      Connections[connectionId],
      [transformerPath],
      (text) => (text === undefined ? this.askToRepeat() : this.open(getXmlDom(String(text)))),
      { OutputFormat: 'xml' },
    );
  }

  private async askToRepeat(): Promise<void> {
    const message = 'The form for this action could not be loaded. Check the connection.';
    const pressed = await showConfirm(message, {
      title: this.params.dialogTitle,
      buttons: ['Try again', 'Cancel'],
    });
    if (pressed === 1) this.load();
  }

  private open(file: XMLDocument): void {
    const { record, dialogTitle, isModal, okButtonText, callback } = this.params;
    const fields = [...file.getElementsByTagName('Field')]
      .filter((element) => memberOf(element, 'Name') && !element.closest('Listeners'))
      .map((element) => makeField(element, record ?? {}));
    const form = document.createElement('form');
    form.className = 'row';
    form.noValidate = true;
    form.append(...fields.flatMap(({ elements }) => elements));
    const dialog = openDialog({
      title: dialogTitle,
      content: form,
      isModal: String(isModal).toLowerCase() !== 'false',
      buttons: [
        { label: 'Cancel' },
        { label: okButtonText || 'OK', isMain: true, onPress: () => form.requestSubmit() },
      ],
    });
    form.addEventListener('submit', (event) => {
      event.preventDefault();
      if (!checkEntries(form)) return;
      dialog.close();
      callback(Object.assign({}, ...fields.map((field) => field.read())));
    });
  }
}

function namedParameters(positional: Positional): ParameterDialogSettings {
  const [transformerPath, , , record, dialogTitle, okButtonText, applicationObjects, callback] = positional;
  return { transformerPath, record, dialogTitle, okButtonText, applicationObjects, callback };
}

interface Field {
  elements: HTMLElement[];
  read(): Values;
}

/** A member of a field, which may be written as an attribute or as an element. */
function memberOf(field: Element, name: string): string | null {
  return field.getAttribute(name) ?? getNodeValue(getChildNodeByName(field, name));
}

function labelled(text: string, control: HTMLElement): HTMLElement {
  const label = document.createElement('label');
  const isCheckbox = control instanceof HTMLInputElement && control.type === 'checkbox';
  label.append(...(isCheckbox ? [control, text] : [text, control]));
  const column = document.createElement('div');
  column.className = 'columns';
  column.append(label);
  return column;
}

function makeField(field: Element, values: Values): Field {
  const name = memberOf(field, 'Name') ?? '';
  const control = makeControl(field, String(values[name] ?? memberOf(field, 'Initial') ?? ''));
  const elements = [labelled(memberOf(field, 'Label') ?? name, control)];

  const companion = `${name}Script`;
  if (!(companion in values)) return { elements, read: () => ({ [name]: valueOf(control) }) };
  const isExpression = makeCheckbox(isTrue(values[companion]));
  elements.push(labelled('Calculated from the record', isExpression));
  return {
    elements,
    read: () => ({ [name]: valueOf(control), [companion]: valueOf(isExpression) }),
  };
}

type Control = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

function valueOf(control: Control): string {
  return control instanceof HTMLInputElement && control.type === 'checkbox'
    ? String(control.checked)
    : control.value;
}

function makeCheckbox(isChecked: boolean): HTMLInputElement {
  const box = document.createElement('input');
  box.type = 'checkbox';
  box.checked = isChecked;
  return box;
}

function makeControl(field: Element, value: string): Control {
  switch ((memberOf(field, 'Type') ?? '').toLowerCase()) {
    case 'checkbox':
      return makeCheckbox(isTrue(value));
    case 'textarea':
      return Object.assign(document.createElement('textarea'), { value });
    case 'selectmenu': {
      const select = document.createElement('select');
      const options = getChildNodesByName(field, 'Option').map((option) => {
        const text =
          getNodeValue(option) || option.getAttribute('label') || option.getAttribute('value') || '';
        return new Option(text, option.getAttribute('value') ?? text);
      });
      select.append(new Option('--- Select An Option --- ', ''), ...options);
      select.value = value;
      return select;
    }
    default:
      return Object.assign(document.createElement('input'), { type: 'text', value });
  }
}
