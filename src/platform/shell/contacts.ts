import { findPlugin, MissingAbilityError } from './runtime.ts';

/** A contact as the device's picker gives it; these are the fields that every device fills where it knows them. */
export interface DeviceContact {
  displayName?: string;
  phoneNumbers?: { value: string }[] | null;
  emails?: { value: string }[] | null;
  [field: string]: unknown;
}

export function canPickContact(): boolean {
  return Boolean(findPlugin('navigator.contacts.pickContact') ?? findPlugin('navigator.contacts.select'));
}

/** Lets the user choose one contact of the device's address book. Fails when the user chooses none. */
export async function pickContact(): Promise<DeviceContact> {
  const picker = findPlugin('navigator.contacts');
  if (picker?.pickContact) {
    return new Promise((resolve, reject) => {
      picker.pickContact(resolve, (failure: unknown) =>
        reject(new Error(`No contact was chosen (${failure}).`)),
      );
    });
  }
  if (!picker?.select) throw new MissingAbilityError('contact picker');

  const [contact] = await picker.select(['name', 'tel', 'email']);
  if (!contact) throw new Error('No contact was chosen.');
  const values = (texts: string[] = []) => texts.map((value) => ({ value }));
  return { displayName: contact.name?.[0], phoneNumbers: values(contact.tel), emails: values(contact.email) };
}
