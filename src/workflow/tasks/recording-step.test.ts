/*
 * Plays a step with a recorder from the tap that opens it to the stored value, once in a workflow
 * panel and once in a modal. The globals for the device, its files and `Media` are stubs, so
 * nothing is really recorded. The step has to be visible again after the recorder is done, and its
 * value has to reach the workflow's record set.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { form, openWorkflowWorld, process, recordsOf } from '../../../testing/workflow-world.ts';
import { getCurrentState } from '../state/current-state.ts';

afterEach(() => vi.unstubAllGlobals());

const FORM = `<Data><Field Name="TITLE" Type="TextBox"/><Field Name="AUDIO_BODY" Type="MediaWithButton">
  <Command Class="Qel.Cookbook.Commands.CaptureAudioCommand" Label="Record" Id="record"/></Field></Data>`;

const isShown = (selector: string) => document.querySelector(selector)?.checkVisibility() === true;
const tap = async (selector: string) => {
  await vi.waitFor(() => expect(isShown(selector), selector).toBe(true));
  document.querySelector<HTMLElement>(selector)!.click();
};

test.each(['workflowpanel', 'modal'])('a step in a %s comes back when the recorder is done', async (kind) => {
  const world = await openWorkflowWorld();
  vi.stubGlobal('device', { platform: 'Android' });
  vi.stubGlobal('cordova', { file: { externalCacheDirectory: 'file:///cache/' } });
  vi.stubGlobal(
    'Media',
    class {
      stopRecord: () => void;
      constructor(_location: string, complete: () => void) {
        // Completion comes in a later task, after `stopRecord` has returned, not within the call.
        this.stopRecord = () => setTimeout(complete);
      }
      startRecord(): void {}
      release(): void {}
    },
  );
  const ask = {
    params: { ClassName: 'InputValidator', InputValidatorPath: FORM, SurfaceContainerType: kind },
  };
  await world.start(
    process({ ask, more: form('BODY') }, ['start > ask', 'ask > more', 'more > end']),
    {},
    recordsOf({}),
  );
  await tap('#textBoxButton_record');
  await tap('#btnRecord');
  await tap('#btnPause');
  await tap('#btnDone');
  // This wait has to come first, since the check for the recorder's absence below looks only once.
  await vi.waitFor(() => expect(isShown('audio, .media-box')).toBe(true));
  expect(document.querySelector('.audio-recorder')).toBeNull();
  const next = [...document.querySelectorAll('button')].find((button) => button.textContent === 'Next');
  next!.click();
  // The pattern starts with the stubbed cache directory and leaves the end of the file name open.
  await vi.waitFor(() =>
    expect(getCurrentState()?.recordSet.getByIndex(0)?.val('AUDIO_BODY')).toMatch(
      /^file:\/\/\/cache\/myrecording_/,
    ),
  );
});
