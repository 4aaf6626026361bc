const MISSING = 'This field is required.';

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

let lastNumber = 0;

function tellBelow(control: Control): void {
  const message = document.createElement('small');
  message.className = 'error';
  message.id = `missing-entry-${++lastNumber}`;
  message.textContent = control.validity.valueMissing ? MISSING : control.validationMessage;
  (control.closest('label') ?? control).after(message);
  control.setAttribute('aria-invalid', 'true');
  control.setAttribute('aria-describedby', message.id);
  const end = () => {
    message.remove();
    control.removeAttribute('aria-invalid');
    control.removeAttribute('aria-describedby');
    for (const name of ['input', 'change']) control.removeEventListener(name, end);
  };
  for (const name of ['input', 'change']) control.addEventListener(name, end);
}

/**
 * Whether a form may be sent off. What is missing or wrong is told below each field until it is changed, in place of the
 * browser's own bubble, and the first such field takes the focus.
 */
export function checkEntries(form: HTMLFormElement): boolean {
  const wrong = ([...form.elements] as Control[]).filter(
    (control) => control.willValidate && !control.validity.valid,
  );
  for (const control of wrong) if (!control.hasAttribute('aria-invalid')) tellBelow(control);
  wrong[0]?.focus();
  return wrong.length === 0;
}
