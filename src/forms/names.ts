/*
 * Makes the parts of the form toolkit available under dotted global names, all at the moment this
 * module is loaded. The field modules are imported without bindings, just for what they do when
 * they run. Form definitions refer to listeners and validators by these names as strings, so
 * renaming one breaks the markup that uses it.
 */
import { publish, publishAll } from '../foundation/names/names.ts';
import { getDefinition } from './definition/get-definition.ts';
import { compile } from './fields/compile.ts';
import { defaultWidgetConfig, widgets } from './fields/registry.ts';
import './fields/checklist-fields.tsx';
import './fields/choice-fields.tsx';
import './fields/command-fields.tsx';
import './fields/date-fields.tsx';
import './fields/group.tsx';
import './fields/link-record.tsx';
import './fields/loaded-lists.tsx';
import './fields/text-fields.tsx';
import { HIDE_CLASS, IS_COLLAPSED_CLASS, IS_REQUIRED } from './fields/types.ts';
import { InputValidator } from './form.tsx';
import { Hide, Refresh, SetValue, Show } from './listeners/listeners.ts';
import { resolveAliases } from './state/aliases.ts';
import { getFieldValues, getSubstore } from './state/field-values.ts';
import { formsReducer } from './state/reducer.ts';
import { Script } from './validation/script-validator.ts';
import { validateData } from './validation/validation-run.ts';
import * as validators from './validation/validators.ts';

publish('Qel.MX.Form.reducers', formsReducer);
publish('Qel.Util.getSubstore', getSubstore);
publishAll('Qel.Toolkit.UI.StatorForm', {
  InputValidator,
  widgets,
  defaultWidgetConfig,
  Constants: { HIDE_CLASS, IS_COLLAPSED_CLASS, IS_REQUIRED },
});
publishAll('Qel.Toolkit.UI.StatorForm.Util', {
  compile,
  getDefinition,
  getFieldValues,
  resolveAliases,
  validateData,
});
// Numeric is a second name for the Digits validator, and Script is added from its own module.
publishAll('Qel.Toolkit.UI.StatorForm.Validators', { ...validators, Numeric: validators.Digits, Script });
// These must be the same function objects that run-listeners.ts imports, because it compares
// listeners by identity to give SetValue its chosen record.
publishAll('Qel.Toolkit.UI.StatorForm.Listeners', { Hide, Refresh, SetValue, Show });
