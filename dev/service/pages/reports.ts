import { jsonAnswer, type Page, success } from '../request.ts';

/** The fields that a case has. */
const CASE_FIELDS = ['Subject', 'Description', 'Priority', 'APN', 'ADDRESS', 'ContactName', 'ContactPhone'];

const refuse = (message: string) => jsonAnswer({ status: 'ERROR', message });

/** Plays the service of another house that takes reports of wrong data. It has its own form of answers. */
export const reportCases: Page = (request) => {
  const op = request.get('op');
  if (op === 'inquiry') {
    const fields = CASE_FIELDS.map((name) => ({ name, type: 'string' }));
    return jsonAnswer({ status: 'SUCCESS', body: { name: request.get('objectType'), fields } });
  }
  if (op !== 'setdata') return refuse(`There is no operation "${op}"`);
  const names = Object.keys(JSON.parse(request.get('data') ?? '{}'));
  if (names.length === 0) return refuse('A case needs at least one field');
  const unknown = names.find((name) => !CASE_FIELDS.includes(name));
  if (unknown) return refuse(`A case has no field "${unknown}"`);
  return jsonAnswer({ status: 'SUCCESS', body: { id: request.world.newId() } });
};

/** Which commands are used. Tests read it among the requests. */
export const commandRun: Page = () => success();
