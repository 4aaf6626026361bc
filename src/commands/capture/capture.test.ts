/*
 * Checks the photo and audio commands from exec to what their callers hear, with the device
 * replaced by stubbed globals. A helper collects events and callbacks in one list, so the
 * expectations cover the order of the reports as well as their content. For Android the real
 * recorder and its card run inside a fake container, and a fake Media class lets each test decide
 * when a recording completes or fails. The recorder keeps its current run in a module variable,
 * which outlives a single test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { findNoted } from '../../edits/media/noted-locations.ts';
import { publish } from '../../foundation/names/names.ts';
import type { SurfaceContainer } from '../../surfaces/container.ts';
import { DefaultAudioRecorder } from './audio-recorder.ts';
import { CaptureAudioCommand } from './capture-audio.ts';
import { TakePhotoCommand } from './take-photo.ts';

beforeEach(() => {
  localStorage.clear();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
// Stubbed globals need a call of their own, since restoring mocks leaves them in place. The body
// is emptied because the tests look for toasts and buttons in the whole document.
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  document.body.innerHTML = '';
});

const globals = {
  Camera: {
    DestinationType: { FILE_URI: 1 },
    PictureSourceType: { CAMERA: 'camera', SAVEDPHOTOALBUM: 'album' },
    MediaType: { PICTURE: 0 },
  },
};

function giveCamera(getPicture: (done: any, fail: any, options: any) => void): void {
  vi.stubGlobal('Camera', globals.Camera);
  vi.stubGlobal('navigator', { camera: { getPicture } });
}

/** What a run reports, in its order. */
function hear(command: TakePhotoCommand | CaptureAudioCommand) {
  const heard: unknown[] = [];
  // Events and callbacks go into the same list, which is what makes their relative order testable.
  command.commandExecuted.addCallback((result) => heard.push(['executed', result]));
  command.cancelled.addCallback(() => heard.push('cancelled'));
  const success = (value: unknown) => heard.push(['success', value]);
  const failure = (value: unknown) => heard.push(['failure', value]);
  return { heard, run: () => command.exec(success, failure) };
}

// The last row shows the fallbacks: an unknown source means the camera, and a quality that is no
// whole number means 50.
test.each([
  [{}, 'camera', 50],
  [{ imageSource: 'album', quality: '80' }, 'album', 80],
  [{ imageSource: 'elsewhere', quality: 'good' }, 'camera', 50],
])(
  'a photo with %o comes from the %s in quality %i, and once at a double tap',
  async (params, sourceType, quality) => {
    // The name is built from the parameters, such as album80.jpg, so that a location noted for one
    // row can't satisfy the check of another.
    const location = `file:///photos/${Object.values(params).join('')}.jpg`;
    giveCamera((done, _fail, options) => {
      expect(options).toMatchObject({ sourceType, quality, destinationType: 1, correctOrientation: true });
      expect(findNoted(location)).toBeUndefined();
      done(location);
    });
    const { heard, run } = hear(new TakePhotoCommand(params));
    // The second run starts before the first has settled, so it gets no location and reports
    // nothing. A photo calls success before the event, the reverse of a clip.
    await Promise.all([run(), run()]);
    expect(heard).toEqual([
      ['success', location],
      ['executed', { value: location }],
    ]);
    expect(findNoted(location)).toBeTruthy();
  },
);

test('no photo', async () => {
  // This reason matches the pattern for a user who went back, so no toast appears. The next one
  // contains "no" but neither "no image" nor "cancel", and so brings the advice about the
  // settings.
  giveCamera((_done, fail) => fail('No Image Selected'));
  const { heard, run } = hear(new TakePhotoCommand());
  await run();
  expect(document.querySelector('.toast')).toBeNull();
  giveCamera((_done, fail) => fail('has no access to camera'));
  await run();
  expect(document.querySelector('.toast')?.textContent).toContain('settings');
  vi.stubGlobal('navigator', {});
  vi.stubGlobal('cordova', {});
  await run();
  expect(heard).toEqual([
    ['failure', 'Photo Not Captured'],
    'cancelled',
    ['failure', 'Photo Not Captured'],
    'cancelled',
    ['failure', 'Photo Feature Not Supported'],
    'cancelled',
  ]);
});

test('whoever chooses a file that is no picture here hears that, and nothing of the camera', async () => {
  // No file dialog can open here, so the click itself puts a file into the input and announces the
  // change. The content is no readable picture, which leads to the advice about JPEG instead of
  // the one about the camera.
  vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementation(function (this: HTMLInputElement) {
    const files = new DataTransfer();
    files.items.add(new File(['ftypheic'], 'IMG_1.HEIC'));
    this.files = files.files;
    this.dispatchEvent(new Event('change'));
  });
  await new TakePhotoCommand().exec();
  expect([...document.querySelectorAll('.toast')].at(-1)?.textContent).toContain('JPEG');
});

test('a clip of the phone’s own recorder gets an address', async () => {
  const paths = ['/clips/1.wav', 'file:///clips/2.wav'];
  const captureAudio = (done: any, fail: any, options: object) => {
    expect(options).toEqual({ limit: 1, duration: 30 });
    if (paths.length > 0) done([{ fullPath: paths.shift() }]);
    else fail({ code: 3 });
  };
  vi.stubGlobal('cordova', {});
  vi.stubGlobal('navigator', { device: { capture: { captureAudio } } });
  const { heard, run } = hear(new CaptureAudioCommand({ audioDuration: '30' }));
  for (let clip = 0; clip < 3; clip++) {
    run();
    // The second tap of a cold finger.
    run();
    // Lets the pending promises settle before the next round. Otherwise its taps would meet a
    // recorder that still counts as open and would be dropped.
    await new Promise((resolve) => setTimeout(resolve));
  }
  expect(heard).toEqual([
    ['executed', { value: 'file:///clips/1.wav' }],
    ['success', { value: 'file:///clips/1.wav' }],
    ['executed', { value: 'file:///clips/2.wav' }],
    ['success', { value: 'file:///clips/2.wav' }],
    ['failure', 'Audio Note is not available.'],
    'cancelled',
  ]);
  expect(findNoted('file:///clips/1.wav')).toBeTruthy();
});

/** A phone's recorder that tells only when it is asked to that a recording is complete. */
function openRecorder() {
  const made: { location: string; complete(): void; fail(failure: object): void; log: string[] }[] = [];
  vi.stubGlobal('device', { platform: 'Android' });
  vi.stubGlobal('cordova', { file: { externalCacheDirectory: 'file:///cache/' } });
  vi.stubGlobal(
    'Media',
    class {
      log: string[] = [];
      constructor(location: string, complete: () => void, fail: () => void) {
        // Fields are set before the constructor's body runs, so the log exists here. The test
        // holds the same array and sees later entries.
        made.push({ location, complete, fail, log: this.log });
      }
      startRecord = () => this.log.push('start');
      stopRecord = () => this.log.push('stop');
      release = () => this.log.push('release');
    },
  );
  publish('Qel.Cookbook.DefaultAudioRecorder', DefaultAudioRecorder);
  publish(
    'Qel.Toolkit.UI.Surfaces.SurfaceContainerFactory',
    class {
      createSurfaceContainer(_params: object, callback: (container: Partial<SurfaceContainer>) => void) {
        let element: HTMLElement;
        let dispose: () => void;
        // The callback runs synchronously, so the card's buttons are in the document as soon as
        // the command's exec returns.
        callback({
          onDisposeListener: { addCallback: (heard: () => void) => (dispose = heard) } as any,
          render: (contents, done) => {
            element = contents;
            document.body.append(contents);
            done?.();
          },
          show: () => {},
          // Removing also disposes, so the recorder hears of its own removal. After Done it must
          // not take that for a cancellation.
          remove: () => {
            element.remove();
            dispose();
          },
        });
      }
    } as any,
  );
  const listening = hear(new CaptureAudioCommand());
  listening.run();
  return { made, ...listening };
}

const button = (id: string) => document.querySelector<HTMLButtonElement>(`#${id}`)!;
const tap = (...ids: string[]) => {
  for (const id of ids) button(id).click();
};

test('Done waits for the recording that is being completed, and hands out the newest', () => {
  const { made, heard } = openRecorder();
  tap('btnRecord');
  expect(button('btnDone').disabled).toBe(true);
  // The first Done is disabled and its click does nothing. Then the first clip is stopped, a
  // second is recorded and stopped, and the last Done waits for that second clip.
  tap('btnDone', 'btnPause', 'btnRecord', 'btnPause', 'btnDone');
  expect(heard).toEqual([]);
  made[1].complete();
  const value = made[1].location;
  expect(value).toMatch(/^file:\/\/\/cache\/myrecording_\w+\.wav$/);
  expect(heard).toEqual([
    ['executed', { value }],
    ['success', { value }],
  ]);
  // The older clip completes after the run is over: its recording is still released, but nothing
  // more is reported.
  made[0].complete();
  expect(made.map(({ log }) => log.join())).toEqual(['start,stop,release', 'start,stop,release']);
  expect(findNoted(value)).toBeTruthy();
  expect(document.querySelector('.audio-recorder')).toBeNull();
});

test('nothing recorded is an empty text; a failure leaves the last recording', () => {
  // Opening again ends this first panel without a question, since it isn't recording. Its
  // cancellation goes to its own list, not to the one checked below.
  openRecorder();
  const { made, heard } = openRecorder();
  tap('btnRecord', 'btnPause');
  made[0].complete();
  tap('btnRecord');
  // Clip 2 fails, so clip 1 remains the result that Done hands out. The failure alone doesn't
  // cancel the run.
  made[1].fail({ code: 4 });
  expect(document.body.textContent).toContain('Done keeps the one before');
  tap('btnDone');
  expect(heard).toEqual([
    ['failure', { code: 4, message: 'recordAudio():Audio Error: 4' }],
    ['executed', { value: made[0].location }],
    ['success', { value: made[0].location }],
  ]);

  const empty = openRecorder();
  tap('btnDone');
  expect(empty.heard[0]).toEqual(['executed', { value: '' }]);
});

test('a second run asks while the first one records, and drops its recording', () => {
  const { made, heard } = openRecorder();
  tap('btnRecord');
  // Button 2 keeps the running recorder and cancels the newcomer; button 1 ends the first run and
  // opens a new panel.
  const answers = [2, 1];
  const confirm = (_question: string, answer: (button: number) => void) => answer(answers.shift()!);
  vi.stubGlobal('navigator', { notification: { confirm } });
  const refused = hear(new CaptureAudioCommand());
  refused.run();
  expect(refused.heard).toEqual(['cancelled']);
  const next = hear(new CaptureAudioCommand());
  next.run();
  // The dropped clip completes late. It belongs to the run that has ended, so the new panel's
  // result stays empty.
  made[0].complete();
  tap('btnDone');
  expect([heard, next.heard[0]]).toEqual([['cancelled'], ['executed', { value: '' }]]);
});
