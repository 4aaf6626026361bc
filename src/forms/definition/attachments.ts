/*
 * Turns the `Validators` and `Listeners` elements of a definition into entries for the form.
 * Validators become instances, keyed by their position, while listeners keep the name of their
 * class and list the fields they follow, each with validators of its own read by the same
 * function. A validator that can't be made is logged and left out, and the others stay.
 */
import { listOf } from '../../foundation/connection/types.ts';
import { getClassFromString } from '../../foundation/names/names.ts';
import { tellSlip } from '../../foundation/util/author-slip.ts';
import { error, warn } from '../../foundation/util/log.ts';
import { isTrue } from '../../foundation/util/texts.ts';
import { evaluate } from '../../platform/scripts/script-host.ts';
import type { ValidatorEntry, ValidatorMap } from '../validation/types.ts';
import { formNameOf } from './author-slips.ts';
import { type ElementMembers, isRefusedName, textIn } from './element-members.ts';
import type { DefinitionParameters, ListenerEntry } from './types.ts';

/**
 * Gathers the parameters by name, so of two with the same name the later one wins. A text value
 * goes before a script, and a parameter with neither is left out. A script runs here, once, when
 * the validator is made, and sees the whole unread list as `params`.
 */
function validatorParameters(
  validator: ElementMembers,
  { connectionId, applicationObjects }: DefinitionParameters,
): ElementMembers {
  const parameters = listOf(validator.Parameter);
  const result: ElementMembers = {};
  for (const { Name, ...members } of parameters) {
    if (!Name || isRefusedName(Name)) continue;
    const [value, script] = [textIn(members.Value), textIn(members.Script)];
    if (value) result[Name] = value;
    else if (script) result[Name] = evaluate(script, { params: parameters });
  }
  // A connection named by the definition wins over the form's own. The application objects are set
  // last and replace a parameter of that name.
  if (!result.ConnectionId) result.ConnectionId = connectionId;
  result.applicationObjects = applicationObjects;
  return result;
}

/**
 * Gives undefined for an unknown class. What a script or the constructor throws is left to
 * `readValidators` to catch.
 */
function makeValidator(validator: ElementMembers, params: DefinitionParameters): ValidatorEntry | undefined {
  const Validator = getClassFromString(validator.Class);
  if (!Validator) {
    tellSlip(
      formNameOf(params),
      `There is no validator "${validator.Class}".`,
      'What it should test is taken as it comes.',
    );
    return undefined;
  }
  const { isWarning } = validator;
  return {
    validator: new Validator(validatorParameters(validator, params)),
    ...(validator.Message !== undefined && { message: textIn(validator.Message) }),
    isWarning: Boolean(isWarning) && isWarning !== 'false',
    useHidden: isTrue(validator.UseHidden),
  };
}

/** The validators below a `Validators` element; nothing without any, null when none of them could be made. */
export function readValidators(
  container: ElementMembers | string | undefined,
  params: DefinitionParameters,
): ValidatorMap | null | undefined {
  // The container can also be a plain text. That has no `Validator` member and so counts as having
  // none.
  const configured: ElementMembers[] = listOf((container as ElementMembers | undefined)?.Validator);
  if (configured.length === 0) return undefined;
  const validators: ValidatorMap = {};
  configured.forEach((validator, position) => {
    try {
      const entry = makeValidator(validator, params);
      // Positions are not closed up: if the second of three fails, the keys are 0 and 2.
      if (entry) validators[position] = entry;
    } catch (failure) {
      error(failure);
    }
  });
  return Object.keys(validators).length > 0 ? validators : null;
}

export function readListeners(
  container: ElementMembers | string | undefined,
  params: DefinitionParameters,
): ListenerEntry[] | undefined {
  const configured: ElementMembers[] = listOf((container as ElementMembers | undefined)?.Listener);
  if (configured.length === 0) return undefined;
  return configured.flatMap(({ Class, Field }) => {
    const listened = listOf<ElementMembers>(Field);
    // One field without a name is enough to drop the whole listener, not just that field.
    const hasFields = listened.length > 0 && listened.every(({ Name }) => typeof Name === 'string');
    const hasClass = typeof Class === 'string' && Class !== '';
    if (!hasFields) warn('InputValidator Warning: The config for the listener is missing the Field');
    if (!hasClass) warn('InputValidator Warning: The config for the listener is missing the Class');
    if (!hasFields || !hasClass) return [];
    const fields = listened.map(({ Name, Validators }) => {
      const validators = readValidators(Validators, params);
      // Only undefined leaves the member out. Null stays, and tells that validators were
      // configured but none could be made.
      return validators === undefined ? { name: Name } : { name: Name, validators };
    });
    // An unknown class is reported, but its entry is still returned.
    if (!getClassFromString(Class)) {
      tellSlip(formNameOf(params), `There is no listener "${Class}".`, 'Its field follows no other.');
    }
    return [{ class: Class, fields }];
  });
}
