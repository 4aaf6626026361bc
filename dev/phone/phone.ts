/**
 * Stands in for the plugins of an Android phone's shell, as far as a browser has nothing like them: files, camera, recorder,
 * address book and scanner. The app finds them where a phone has them, and they call back as those do. The files outlive the page.
 */
import { openFiles } from './files.ts';
import { askUser } from './question.ts';
import { drawPhoto, recordTone } from './subjects.ts';

const files = openFiles();
const CACHE = 'file:///storage/emulated/0/Android/data/field/cache/';

type Callback = (value?: any) => void;

const camera = {
  async getPicture(done: Callback, fail: Callback, { quality = 50, sourceType = 1 } = {}) {
    const photo = await drawPhoto(quality / 100);
    const isCamera = sourceType === 1;
    const [title, take] = isCamera ? ['Camera', 'Take the photo'] : ['Album', 'Choose this photo'];
    if ((await askUser(title, [take], photo)) !== take) {
      fail('No Image Selected');
      return;
    }
    // The album's locations say nothing of the file.
    const location = isCamera ? `${CACHE}${Date.now()}.jpg` : `content://media/images/${Date.now()}`;
    await files.write(location, photo).then(
      () => done(location),
      () => fail('The photo could not be stored.'),
    );
  },
};

/** A recording into one file. It is complete some time after its end, as on a phone. */
class Media {
  private start = 0;

  constructor(
    private readonly location: string,
    private readonly done: Callback = () => {},
    private readonly fail: Callback = () => {},
  ) {}

  startRecord(): void {
    this.start = Date.now();
  }

  async stopRecord(): Promise<void> {
    if (!this.start) return;
    const seconds = (Date.now() - this.start) / 1000;
    this.start = 0;
    await new Promise((resolve) => setTimeout(resolve, 200));
    files.write(this.location, recordTone(seconds)).then(this.done, () => this.fail({ code: 1 }));
  }

  release(): void {
    this.start = 0;
  }
}

const PEOPLE: Record<string, { phone: string; email: string }> = {
  'Ines Elldottir': { phone: '555-0162', email: 'ines@wrenford.example' },
  'Joost Ellerbeck': { phone: '555-0118', email: 'joost@wrenford.example' },
};

const contacts = {
  async pickContact(done: Callback, fail: Callback) {
    const name = await askUser('Contacts', Object.keys(PEOPLE));
    if (!name) {
      fail(6);
      return;
    }
    const { phone, email } = PEOPLE[name];
    done({ displayName: name, phoneNumbers: [{ value: phone }], emails: [{ value: email }] });
  },
};

const barcodeScanner = {
  async scan(done: Callback) {
    const text = await askUser('Scanner', ['WR 4471 082', 'WR 4471 090']);
    done(text ? { text, format: 'CODE_128', cancelled: false } : { text: '', format: '', cancelled: true });
  },
};

/** Whoever listens for the shell's start later than that hears of it all the same. */
function tellReady(): void {
  const listen = document.addEventListener;
  document.addEventListener = function (this: Document, name: string, heard: any, options?: any) {
    if (name === 'deviceready') setTimeout(heard, 0, new Event(name));
    else listen.call(this, name, heard, options);
    if (name === 'backbutton') backListeners.add(heard);
  } as typeof listen;
  const end = document.removeEventListener;
  document.removeEventListener = function (this: Document, name: string, heard: any, options?: any) {
    end.call(this, name, heard, options);
    if (name === 'backbutton') backListeners.delete(heard);
  } as typeof end;
}

const backListeners = new Set<unknown>();

/** The button below the phone's screen. While the page doesn't listen to it, it leaves the app. */
function addBackButton(): void {
  const button = document.createElement('div');
  button.textContent = '◁';
  button.title = 'The phone’s back button';
  button.style.cssText = `position:fixed;z-index:1000;top:45%;left:0;width:24px;height:56px;border-radius:0 12px 12px 0;
    background:#111c;color:#fff;font:20px/56px system-ui;text-align:center;cursor:pointer`;
  document.body.append(button);
  // A dialog of the page keeps touches from everything else, but not from the phone.
  const isOn = ({ clientX, clientY }: MouseEvent) => {
    const { right, top, bottom } = button.getBoundingClientRect();
    return clientX < right && clientY > top && clientY < bottom;
  };
  for (const name of [
    'pointerdown',
    'pointerup',
    'mousedown',
    'mouseup',
    'touchstart',
    'touchend',
    'click',
  ]) {
    const press = (event: Event) => {
      const place = event instanceof TouchEvent ? event.changedTouches[0] : event;
      if (!isOn(place as MouseEvent)) return;
      event.stopImmediatePropagation();
      // A touch that is prevented leads to no click.
      if (!name.startsWith('touch')) event.preventDefault();
      if (name !== 'click') return;
      if (backListeners.size > 0) document.dispatchEvent(new Event('backbutton'));
      else location.assign('about:blank');
    };
    window.addEventListener(name, press, { capture: true, passive: false });
  }
}

Object.assign(globalThis, {
  cordova: {
    file: {
      cacheDirectory: 'file:///data/user/0/field/cache/',
      dataDirectory: 'file:///data/user/0/field/files/',
      externalCacheDirectory: CACHE,
    },
    plugins: { barcodeScanner },
  },
  device: { platform: 'Android', uuid: 'stand-in' },
  resolveLocalFileSystemURL: files.resolve,
  Camera: {
    DestinationType: { FILE_URI: 1 },
    PictureSourceType: { CAMERA: 1, SAVEDPHOTOALBUM: 2 },
    MediaType: { PICTURE: 0 },
  },
  Media,
});
for (const [name, value] of Object.entries({ camera, contacts })) {
  Object.defineProperty(navigator, name, { value, configurable: true });
}
tellReady();
addEventListener('DOMContentLoaded', addBackButton);
