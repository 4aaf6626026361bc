/*
 * Mounts the workflow panel's views once over a store with its reducer, then drives the recorder
 * panel through the page: buttons, name field, status line, toast and dialog. The tests share one
 * registry of application objects, so a recorder that one panel leaves behind is found by the
 * next. The first test therefore has to end with no recorder parked, because the second expects a
 * panel that is ready for a new trail.
 */
import { render } from 'preact';
import { combineReducers } from 'redux';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { goTo, openTrails, REMOTE, stored } from '../../../testing/trails.ts';
import { ObjectRegistry } from '../../foundation/registries/application-objects.ts';
import { Connections } from '../../foundation/registries/connections.ts';
import { asynchronousActions } from '../../foundation/store/store.ts';
import { StoreManager } from '../../foundation/store/store-manager.ts';
import { GeoLocationManager } from '../../position/location-manager.ts';
import '../../position/names.ts';
import '../../map/small-map/names.ts';
import { SurfaceContainerFactory } from '../../surfaces/container-factory.ts';
import { WorkflowPanelContainer } from '../containers.tsx';
import { workflowPanelReducer } from '../state/reducers.ts';
import { WorkflowPanelSurface } from '../surfaces.ts';
import { ExternalWrapper } from '../views/external-wrapper.tsx';
import { GeoLocationRecorderPanel } from './recorder-panel.ts';

beforeAll(async () => {
  vi.spyOn(console, 'debug').mockImplementation(() => {});
  await openTrails();
  // The panel asks the factory for a container of type `workflowpanel`, so the class has to be
  // registered under that key before a panel renders.
  SurfaceContainerFactory.surfaceContainers.workflowpanel = WorkflowPanelSurface;
  const GC = combineReducers({ WorkflowPanel: workflowPanelReducer } as any);
  StoreManager.init({ QEL: combineReducers({ GC } as any) }, asynchronousActions);
  const page = document.body.appendChild(document.createElement('main'));
  render(
    <WorkflowPanelContainer>
      <ExternalWrapper />
    </WorkflowPanelContainer>,
    page,
  );
});

afterEach(() => {
  GeoLocationManager.dispose();
});

afterAll(() => {
  delete Connections.MX;
});

/**
 * The `!` only quiets the compiler. Where nothing matches, reading a member of the result throws,
 * which makes `vi.waitFor` try again.
 */
const find = <Found extends HTMLElement>(selector: string) => document.querySelector<Found>(selector)!;
const status = () => find('#status').textContent;
const label = () => find('#btnStart .command_name').textContent;
const applicationObjects = new ObjectRegistry();

/**
 * Resolves once the map layer is there. The buttons and the status line are in the page earlier.
 */
async function openPanel(): Promise<GeoLocationRecorderPanel> {
  const panel = new GeoLocationRecorderPanel({ recorderParams: REMOTE }, { applicationObjects });
  panel.render();
  // It loads the small map first, which takes its time on a busy machine.
  await vi.waitFor(() => expect((panel as any).recorderLayer).toBeDefined());
  return panel;
}

test('records in the background and is taken up again with its trail', async () => {
  const panel = await openPanel();
  expect([status(), label()]).toEqual(['Trail Recorder is ready', 'Start']);
  // Markup, a replacement pattern and quotes: a step that took the name for HTML or for a
  // replacement text would change it.
  const name = `<b>Brook</b> $& "x"`;
  find<HTMLInputElement>('#txtTrailName').value = name;
  find('#btnStart').click();
  // This click comes while the name is still being checked, and must neither start a second
  // recorder nor pause the first.
  find('#btnStart').click();
  await vi.waitFor(() => expect(status()).toBe('Trail Recorder is running'));
  expect([label(), find<HTMLInputElement>('#txtTrailName').disabled]).toEqual(['Pause', true]);
  await vi.waitFor(() => expect((panel as any).recorder.getTrailId()).toBeDefined());
  goTo(0, 0);
  find('#recorderDoneButton').click();
  expect(document.querySelector('#status')).toBeNull();
  expect(find('.toast').textContent).toContain('Trail Recorder is running in background');
  // No panel is open during this move. The seconds `[0, 10]` read back below show that it was
  // recorded all the same.
  goTo(30, 10);

  // Not awaited yet, because the parked recorder has to be taken up before the map has loaded.
  const opening = openPanel();
  expect([status(), find<HTMLInputElement>('#txtTrailName').value]).toEqual([
    'Trail Recorder is running',
    name,
  ]);
  const next = await opening;
  find('#btnStop').click();
  expect(status()).toBe(`Recorder is stopped. Trail [${name}] is saved.`);
  expect((await stored(name, 1))[0].seconds).toEqual([0, 10]);

  // Stopping has let go of the recorder, so this click asks for a new trail, and the name is now
  // taken.
  find('#btnStart').click();
  await vi.waitFor(() =>
    expect(find('dialog[open]')?.textContent).toContain(
      `The Trail Name [${name}] exists. Please rename the trail.`,
    ),
  );
  expect(next.isRunning()).toBe(false);
  find<HTMLDialogElement>('dialog[open]').close();
  find('#close_button_recorder_container').click();
  expect((next as any).smallMap).toBeUndefined();
  expect(applicationObjects.getObjectByName('GeoLocationRecorder')).toEqual({ recorder: null });
});

test('a recording that can not start says so', async () => {
  await openPanel();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // The fourth argument of `getJson` is the failure callback; calling it at once plays a service
  // that does not answer.
  vi.spyOn(Connections.MX, 'getJson').mockImplementation((...args: any[]) => args[3]?.('Time-out'));
  find('#btnStart').click();
  await vi.waitFor(() => expect(document.body.textContent).toContain('The recording has not started.'));
  expect(status()).toBe('Trail Recorder is ready');
});
