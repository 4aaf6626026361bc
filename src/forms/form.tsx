import { render } from 'preact';
import type { IConnection } from '../foundation/connection/types.ts';
import { errorMessage } from '../foundation/connection/types.ts';
import { QelEvent } from '../foundation/events/event.ts';
import type { ObjectRegistry } from '../foundation/registries/application-objects.ts';
import { StoreManager } from '../foundation/store/store-manager.ts';
import { getGuid } from '../foundation/util/basics.ts';
import { error, warn } from '../foundation/util/log.ts';
import { resolveFolderAliases } from '../foundation/util/texts.ts';
import { Retry, SHORT_PAUSE } from '../platform/line/retry.ts';
import { formNameOf, tellOfForeignFields } from './definition/author-slips.ts';
import { formConnection } from './definition/form-connection.ts';
import { getDefinition } from './definition/get-definition.ts';
import type { DefinitionParameters, FormDefinitionResult, WidgetProps } from './definition/types.ts';
import { FormView } from './form-view.tsx';
import { fieldsOf, OpenForm } from './open-form.ts';
import { getFieldValues, getSubstore } from './state/field-values.ts';
import { sectionsOf } from './state/reducer.ts';
import type { FieldValues } from './state/types.ts';
import type { ValidationMessages } from './validation/types.ts';

const DEFAULT_ID = 'InputValidator';

/** Each form that is drawn gets a view of its own, also in the place of an earlier one. */
let drawnForms = 0;

/** Forms of another kind of page, which this app doesn't draw. */
const VIEW_SOURCE = /.\.html?\b/i;

export interface FormParameters extends DefinitionParameters {
  /** The element that the form is drawn into; its owner places it in the page. */
  surface: HTMLElement;
  dialogTitle?: string | null;
  /** Where the store keeps the forms. */
  storePath: string;
  formId?: string;
  applicationObjects?: ObjectRegistry | null;
  /** The `offers` of an earlier form, where the user comes back to it. */
  offers?: FieldValues;
  /** What the record came with in the fields that were answered there. What their lists offer may have changed since. */
  cameWith?: FieldValues;
}

/** What a form tells when it has been validated, before its caller hears the result. */
interface FormNotice {
  record: FormParameters['record'];
  params: FormParameters;
}

type ValidationCallback = (values: FieldValues, messages: ValidationMessages) => void;

/** One form over a record, from its configured definition. */
export class InputValidator {
  readonly commandExecuted = new QelEvent<FormNotice>();
  readonly params: FormParameters;
  formId: string;
  /** What the definition names as the form's template. Nothing is drawn with it. */
  template: unknown;
  private readonly connection: IConnection | undefined;
  private readonly isUsable: boolean;
  private isDisposed = false;
  private form: OpenForm | undefined;
  private retry: Retry | undefined;

  constructor(params: FormParameters) {
    this.params = {
      connectionId: 'LOCAL',
      formId: DEFAULT_ID,
      showFields: '',
      hideFields: '',
      ...params,
    };
    this.formId = this.params.formId ?? DEFAULT_ID;
    this.connection = formConnection(this.params.ConnectionId || this.params.connectionId || '');
    this.isUsable = hasBranch(this.params.storePath);
  }

  /** Whether the fields are on the screen. While the definition is on its way there is nothing to validate. */
  get isShown(): boolean {
    return this.form !== undefined;
  }

  /** What chosen records have offered to its fields. */
  get offers(): FieldValues {
    return this.form?.offers ?? {};
  }

  /** Reads the definition and draws the form. Calls back when it is on the screen. */
  render(callback?: () => void): void {
    const { transformerPath } = this.params;
    if (!this.isUsable || this.isDisposed) return;
    if (
      typeof transformerPath === 'string' &&
      !transformerPath.startsWith('<') &&
      VIEW_SOURCE.test(transformerPath)
    ) {
      warn(`InputValidator Warning: Forms like "${transformerPath}" are not supported`);
      return;
    }
    this.retry?.stop();
    // Whoever is impatient asks several times, and answers overtake each other: the first one makes the form.
    let isDrawn = false;
    const ask = () =>
      getDefinition(
        this.params,
        (definition) => {
          if (isDrawn || this.isDisposed) return;
          isDrawn = this.mount(definition);
          if (isDrawn) callback?.();
          else this.showFailure(false);
        },
        (mayComeLater) => {
          error('InputValidator Error: No props were returned, so form cannot be created');
          if (!isDrawn && !this.isDisposed) this.showFailure(mayComeLater);
        },
      );
    this.retry = new Retry(ask, SHORT_PAUSE);
    ask();
  }

  /** Gives whether the definition was good for a form. */
  private mount(definition: FormDefinitionResult): boolean {
    const { params } = this;
    this.retry?.stop();
    this.fetchTemplate(definition.templatePath);
    if (!definition.fieldPropertyArray) {
      error(
        'InputValidator Error: Cannot get the configuration for the form defined\n        in the transformer path parameter',
      );
      return false;
    }
    this.form?.close();
    this.formId = this.freeId();
    params.formId = this.formId;
    this.form = new OpenForm(
      { storePath: params.storePath, formId: this.formId },
      definition,
      formNameOf(params),
      params.offers,
    );
    noteAnswered(fieldsOf(definition), params.cameWith ?? {});
    tellOfForeignFields(definition, params);
    render(
      <FormView
        key={++drawnForms}
        form={this.form}
        storePath={params.storePath}
        formId={this.formId}
        fieldProperties={definition.fieldPropertyArray}
        formTitle={params.dialogTitle || ''}
        record={params.record}
        applicationObjects={params.applicationObjects}
      />,
      params.surface,
    );
    return true;
  }

  /** The first form has the default name; while it is there, others get one of their own. */
  private freeId(): string {
    if (this.formId !== DEFAULT_ID) return this.formId;
    const branch = getSubstore(StoreManager.getStore().getState(), this.params.storePath);
    return Object.keys(branch ?? {}).length > 0 ? getGuid() : DEFAULT_ID;
  }

  private fetchTemplate(path: string | null): void {
    if (!path || !this.connection) return;
    this.connection.getJson(
      'getFile.aspx',
      { file: resolveFolderAliases(path, this.connection) },
      (answer) => {
        this.template = answer;
      },
      (failure) => {
        const source = this.params.transformerPath;
        error(`InputValidator Error: Cannot get the template\n      [${source}] - ${errorMessage(failure)}`);
      },
    );
  }

  /** Says that there is no form, and asks for it again where that may help. */
  private showFailure(mayComeLater: boolean): void {
    if (mayComeLater) this.retry?.failed();
    const askAgain = () => {
      // The panel shows that something is on its way, as long as there is nothing else.
      render(null, this.params.surface);
      this.retry?.now();
    };
    render(
      <div class="step-error" role="alert">
        <h2>This form could not be loaded</h2>
        <p>
          {mayComeLater
            ? 'It will open as soon as the connection allows it.'
            : 'Something is wrong with the form itself, not with the connection.'}
        </p>
        <button type="button" class="button" onClick={askAgain}>
          Try again
        </button>
      </div>,
      this.params.surface,
    );
  }

  /**
   * Validates the whole form. Gives the values without those of hidden fields, to the second callback when an error keeps
   * the form from going on. That has happened when this returns, unless a validator had to fetch something.
   */
  validate(callback?: ValidationCallback, errCallback?: ValidationCallback): void {
    if (!this.isUsable) return;
    const { form, params } = this;
    if (!form) {
      this.commandExecuted._notify({ record: params.record, params });
      callback?.(getFieldValues({ storePath: params.storePath, formId: this.formId }), {});
      return;
    }
    this.leaveField();
    form.touchAll();
    form.validateToEnd((allValid, messages, values) => {
      if (this.isDisposed) return;
      this.commandExecuted._notify({ record: params.record, params });
      if (allValid) {
        callback?.(values, messages);
        return;
      }
      // A choice that is lost need not be an error.
      form.view?.showRefusal(Object.keys(messages.errors ?? {}).length || 1);
      errCallback?.(values, messages);
    });
  }

  /** Some fields hand over their value only when they are left. */
  leaveField(): void {
    const inUse = document.activeElement;
    if (inUse instanceof HTMLElement && this.params.surface.contains(inUse)) inUse.blur();
  }

  dispose(): void {
    if (!this.isUsable || this.isDisposed) return;
    this.isDisposed = true;
    this.retry?.stop();
    render(null, this.params.surface);
    this.commandExecuted.clear();
    this.form?.close();
  }
}

/** Tells the fields that were answered before which of their values are the record's own. */
function noteAnswered(fields: readonly WidgetProps[], cameWith: Readonly<FieldValues>): void {
  for (const field of fields) {
    const name = field.key.replace(/\[\]$/, '');
    if (!Object.hasOwn(cameWith, name)) continue;
    field.ownValues = [cameWith[name]];
    const sections = sectionsOf(cameWith[name]);
    for (const child of field.childfield ?? []) child.ownValues = sections.map((each) => each[child.name]);
  }
}

function hasBranch(storePath: string): boolean {
  try {
    if (getSubstore(StoreManager.getStore().getState(), storePath)) return true;
  } catch (failure) {
    error(`Cannot get the Form Store Path. Error: ${errorMessage(failure)}`);
    return true;
  }
  error(`Form Store Path is invalid. Store path: ${storePath}`);
  return false;
}
