import { beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import {
  form,
  openWorkflowWorld,
  process,
  service,
  type WorkflowWorld,
} from '../../testing/workflow-world.ts';
import { StoreManager } from '../foundation/store/store-manager.ts';
import { getCurrentState } from './state/current-state.ts';

let world: WorkflowWorld;

beforeEach(async () => {
  world = await openWorkflowWorld();
});

const field = (name: string) => vi.waitUntil(() => document.querySelector<HTMLInputElement>(`#${name}`));
const buttons = () =>
  [...document.querySelectorAll('.panel-footer button')].map((button) => button.textContent);
const press = (name: string) => {
  const found = [...document.querySelectorAll<HTMLElement>('.panel-footer button')].find(
    (button) => button.textContent === name,
  );
  if (!found) throw new Error(`There is no button "${name}", only ${buttons()}`);
  found.click();
};
const enter = async (name: string, text: string) => userEvent.fill(await field(name), text);
const isOver = () => vi.waitUntil(() => !getCurrentState());

/** The rows that the service has taken, as the texts of their fields. */
async function storedRows(...names: string[]): Promise<string[]> {
  const { transactions } = await world.state();
  return transactions.flatMap(({ xml }: { xml: string }) =>
    [...new DOMParser().parseFromString(xml, 'text/xml').querySelectorAll('Row')].map((row) =>
      names.map((name) => row.getAttribute(name) ?? '').join(' '),
    ),
  );
}

test('from a form to a record on the service; a gateway follows the answers', async () => {
  const start = await world.start(
    process(
      {
        first: form('TITLE'),
        more: { as: 'exclusiveGateway' },
        second: form('BODY'),
        store: service('TransactRecord'),
      },
      [
        'start > first',
        'first > more',
        "more > second: record.val('TITLE') === 'Fence'",
        'more > store',
        'second > store',
        'store > end',
      ],
    ),
  );
  const ended = vi.fn();
  start.ended.addCallback(ended);
  await field('TITLE');
  expect(buttons()).toEqual(['Next']);
  await enter('TITLE', 'Fence');
  press('Next');
  await field('BODY');
  expect(buttons()).toEqual(['Back', 'Finish']);
  await enter('BODY', 'Over the line');

  press('Back');
  expect((await field('TITLE')).value).toBe('Fence');
  press('Next');
  expect((await field('BODY')).value).toBe('');
  await enter('BODY', 'Over it');
  press('Back');
  await enter('TITLE', 'Gate');
  press('Next');
  await isOver();
  expect(ended).toHaveBeenCalledWith({ isFinished: true }, expect.anything());
  await vi.waitFor(async () => expect(await storedRows('TITLE', 'BODY')).toEqual(['Gate ']));
  expect(document.querySelector('.panel')).toBeNull();
  expect(StoreManager.get('QEL.MX.Workflow')).toEqual({});
});
