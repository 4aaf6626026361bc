import { join } from 'node:path';
import { killDevice, newDevice, whenSettled } from '../../tools/built-page.mjs';

const [WIDTH, HEIGHT] = [390, 844];
/** Milliseconds after which a person gives up on what doesn't come. */
const PATIENCE = 30_000;

/** Runs in the page: where a finger would touch what has this name, once it stands still. Null as long as something covers it. */
async function findTarget([name, selector]) {
  const isNamed = (element) =>
    !name || (element.getAttribute('aria-label') || element.textContent).trim().replace(/\s+/g, ' ') === name;
  const isShown = (element) =>
    !element.disabled && element.checkVisibility({ visibilityProperty: true, opacityProperty: true });
  const middleOf = (element) => {
    const { left, top, width, height } = element.getBoundingClientRect();
    return [left + width / 2, top + height / 2];
  };
  for (const element of [...document.querySelectorAll(selector)].filter(isNamed).filter(isShown).reverse()) {
    // Of several, each would else scroll the one before it out of sight again.
    if (!element.contains(document.elementFromPoint(...middleOf(element))))
      element.scrollIntoView({ block: 'center', behavior: 'instant' });
    const before = middleOf(element);
    await new Promise((resolve) => setTimeout(resolve, 60));
    const [x, y] = middleOf(element);
    const touched = document.elementFromPoint(x, y);
    const isReached = element.contains(touched) || (touched && element.control === touched);
    if (isReached && before[0] === x && before[1] === y) return { x, y };
  }
  return null;
}

/** Runs in the page from its beginning: reads out every notice and question that the person gets to see. */
function watchNotices() {
  console.log = () => {};
  const NOTICES = '.toast, [role=alertdialog], [role=alert]';
  const look = (changes) => {
    for (const { addedNodes } of changes)
      for (const node of addedNodes)
        if (node.matches?.(NOTICES)) console.debug(`Notice: ${node.textContent.replace(/\s+/g, ' ').trim()}`);
  };
  new MutationObserver(look).observe(document, { childList: true, subtree: true });
}

/** The hands and eyes of somebody with a phone: what they touch has to be in reach, and what they look for has to come. */
export class Person {
  /** Errors of the page, and notices that say nothing. */
  faults = [];
  /** What the person says when the session has ended and the app offers a new one. */
  wantsSession = 'Yes';

  constructor(address, world, folder, formerBuild) {
    Object.assign(this, { address, world, folder, formerBuild });
  }

  async openApp() {
    this.context = await newDevice(
      {
        viewport: { width: WIDTH, height: HEIGHT },
        hasTouch: true,
        isMobile: true,
        extraHTTPHeaders: { 'x-world': this.world },
      },
      this.folder,
    );
    this.context.setDefaultTimeout(PATIENCE);
    await this.context.addInitScript(watchNotices);
    if (this.formerBuild) await this.serveFormerBuild(this.formerBuild);
    this.page = await this.openWindow();
    await this.isReady();
  }

  /** In place of the server's files of the app. */
  serveFormerBuild(folder) {
    const isFile = ({ pathname }) => !pathname.startsWith('/service/');
    return this.context.route(isFile, (route) => {
      const { pathname } = new URL(route.request().url());
      return route.fulfill({ path: join(folder, pathname === '/' ? 'index.html' : pathname) });
    });
  }

  isReady() {
    return whenSettled(this.page);
  }

  /** The data service's page, which opens over the app. */
  get signInPage() {
    return this.page.frameLocator('iframe');
  }

  isSignedOut() {
    return this.signInPage.locator('[name=login]').isVisible();
  }

  async signIn(login) {
    await this.signInPage.locator('[name=login]').fill(login);
    await this.signInPage.getByRole('button').tap();
    await this.isReady();
  }

  async openWindow() {
    const page = await this.context.newPage();
    page.on('pageerror', ({ message, stack }) => this.faults.push(`Error on the page: ${stack ?? message}`));
    page.on('console', (line) => {
      if (!line.text().startsWith('Notice: ')) return;
      const text = line.text().slice(8);
      console.log(`      “${text}”`);
      if (text.length < 4 || /undefined|null|NaN|\[object|\b\w*Error\b/.test(text))
        this.faults.push(`A notice that says nothing: “${text}”`);
    });
    await page.goto(this.address);
    return page;
  }

  /** A phone ends the app without a word. */
  killApp() {
    return killDevice(this.context, this.page);
  }

  pause(milliseconds) {
    return this.page.waitForTimeout(milliseconds);
  }

  find(name, selector = 'button, a, label, [role=option]') {
    // A page that is just being loaded anew has nothing to touch.
    return this.page.evaluate(findTarget, [name, selector]).catch(() => null);
  }

  sees(text, selector) {
    return this.page.locator(selector).filter({ hasText: text, visible: true }).first().isVisible();
  }

  /** Touches the first of these names that comes into reach, and tells which it was. Gives up when none does. */
  async tap(names, selector) {
    const wanted = [names].flat();
    for (const end = Date.now() + PATIENCE; Date.now() < end; await this.pause(100)) {
      for (const name of wanted) {
        const place = await this.find(name, selector);
        if (!place) continue;
        await this.touch(place);
        return name;
      }
      await this.answerNotices();
    }
    throw new Error(`Out of reach: ${wanted.join(', ') || selector}`);
  }

  async touch({ x, y }) {
    await this.page.touchscreen.tap(x, y);
    // Two at one place that follow each other sooner are one to the app.
    await this.pause(400);
  }

  /** Touches a pixel of the map as soon as nothing lies over it. */
  async touchMap({ x, y }) {
    const isFree = (pixel) =>
      document.elementFromPoint(pixel.x, pixel.y)?.closest('.wrapper-map, .map-control') != null;
    await this.until(async () => {
      await this.answerNotices();
      return this.page.evaluate(isFree, { x, y });
    });
    await this.touch({ x, y });
  }

  /** Touches whichever of these is in reach, and tells whether there was any. */
  async tapIfThere(names, selector) {
    let isTouched = false;
    for (const name of names) {
      const place = await this.find(name, selector);
      if (place) await this.touch(place);
      isTouched ||= place !== null;
    }
    return isTouched;
  }

  /** Presses a button of a question, if one is asked. */
  answer(...names) {
    return this.tapIfThere(names, '[role=alertdialog] button');
  }

  /** Those that may come at any time. */
  answerNotices() {
    return this.answer(this.wantsSession, 'OK');
  }

  hears(words) {
    return this.until(() => this.sees(words, '.toast'));
  }

  async until(isSo) {
    const end = Date.now() + PATIENCE;
    while (!(await isSo())) {
      if (Date.now() > end) throw new Error('Nothing happens');
      await this.pause(100);
    }
  }

  /** A question may take the cursor away. */
  write(selector, text) {
    return this.until(async () => {
      await this.tap('', selector);
      await this.page.keyboard.press('Control+A');
      await this.page.keyboard.insertText(text);
      return this.page.evaluate((wanted) => document.activeElement.value === wanted, text);
    });
  }

  /** Drags with one finger. */
  async drag(from, to) {
    const finger = await this.context.newCDPSession(this.page);
    const touch = (type, ...touchPoints) => finger.send('Input.dispatchTouchEvent', { type, touchPoints });
    await touch('touchStart', from);
    for (let step = 1; step <= 8; step++) {
      const between = (axis) => from[axis] + ((to[axis] - from[axis]) * step) / 8;
      await touch('touchMove', { x: between('x'), y: between('y') });
    }
    await touch('touchEnd');
    await finger.detach();
  }

  /** Moves the map until a place lies near by, and above its middle, where no panel covers it. */
  async lookAt([longitude, latitude]) {
    const { width, height } = this.page.viewportSize();
    const show = (center) =>
      this.page.evaluate((place) => window.map.setView({ center: place, zoom: 18 }), center);
    await show({ longitude, latitude });
    const [, below] = await this.placeAt({ x: width / 2, y: height * 0.65 });
    await show({ longitude, latitude: below });
    await this.pause(300);
  }

  /** Where a pixel of the map lies, as longitude and latitude. */
  placeAt(pixel) {
    return this.page.evaluate((xy) => {
      const { longitude, latitude } = window.map.tryPixelToLocation(xy, 0);
      return [longitude, latitude];
    }, pixel);
  }

  pixelAt([longitude, latitude]) {
    return this.page.evaluate(
      (place) => {
        const { x, y } = window.map.tryLocationToPixel(place, 0);
        return { x, y };
      },
      { longitude, latitude },
    );
  }
}
