/**
 * Builds the product for phones and opens it as a shell does: on a host that has nothing but the product's files and the shell's
 * script, with the login in a page beside it. The data service has hosts of its own.
 */
import { build, preview } from 'vite';
import { openWatchedPage, serveBuiltPage, tellOutcome } from './built-page.mjs';

const outDir = 'node_modules/.vite/phone';

/** What the shell's script brings at least. Its plugins come later, and whoever listens after that hears of it too. */
function playShell() {
  class InAppBrowser extends EventTarget {
    show() {}
    close() {
      this.dispatchEvent(new Event('exit'));
    }
  }
  const open = (address) => {
    const browser = new InAppBrowser();
    window.openLogin(address).then((url) => {
      browser.dispatchEvent(Object.assign(new Event('loadstop'), { url }));
    });
    return browser;
  };
  window.cordova = {};
  const ready = new Promise((resolve) => setTimeout(resolve, 500)).then(() => {
    window.device = { platform: 'Android', uuid: 'a-phone' };
    window.cordova.InAppBrowser = { open };
  });
  const listen = document.addEventListener;
  document.addEventListener = (name, heard, options) => {
    if (name === 'deviceready') ready.then(() => heard(new Event(name)));
    else listen.call(document, name, heard, options);
  };
}

const { address, browser, close } = await serveBuiltPage();
const settings = { serviceAddress: `http://data.field.test:${new URL(address).port}/service/` };
await build({
  mode: 'phone',
  logLevel: 'warn',
  define: { 'import.meta.env.PRODUCT_SETTINGS': JSON.stringify(settings) },
  build: { outDir },
});
const host = await preview({
  configFile: false,
  build: { outDir },
  preview: { port: 0, host: '127.0.0.1' },
  logLevel: 'warn',
});
const { page, errors } = await openWatchedPage(browser);
const code = await tellOutcome('The phone product', errors, async () => {
  await page.route('**/cordova.js', (route) =>
    route.fulfill({ contentType: 'text/javascript', body: `(${playShell})()` }),
  );
  await page.exposeFunction('openLogin', async (loginAddress) => {
    const login = await browser.newPage();
    await login.goto(loginAddress);
    await login.getByRole('button', { name: 'Log in' }).click();
    await login.waitForURL(/login-successful/);
    return login.url();
  });
  await page.goto(host.resolvedUrls.local[0]);
  await page.waitForSelector('[data-ready="true"]', { state: 'attached', timeout: 60_000 });
});
await host.close();
await close();
process.exit(code);
