/**
 * Opens the built product once in Chromium, and fails when the page reports an error, wants something that its content policy
 * forbids, or never becomes usable, also when a weak line cuts a request. Without its first files, as after an update of the server, it
 * has to say so.
 */
import { openWatchedPage, serveBuiltPage, tellOutcome } from './built-page.mjs';

const { address, browser, close } = await serveBuiltPage();
const { page, errors } = await openWatchedPage(browser);
const code = await tellOutcome('The built page', errors, async () => {
  for (const file of ['planar-library-*.js', 'rooms-*.css', 'index-*.css', 'fontawesome-*'])
    await page.route(`**/assets/${file}`, (route) => route.abort(), { times: 1 });
  // Under a name, as on a web server: an address of numbers has no neighbours that the page could ask.
  await page.goto(address.replace('127.0.0.1', 'map.field.test'));
  const login = page.frameLocator('iframe').getByRole('button', { name: 'Log in' });
  await login.click({ timeout: 60_000 });
  await page.waitForSelector('[data-ready="true"]', { state: 'attached', timeout: 60_000 });
  await page.waitForFunction(
    () =>
      [...document.styleSheets].every(({ cssRules }) => cssRules.length > 0) &&
      [...document.fonts].every(({ status }) => status === 'loaded'),
  );
  await page.route('**/assets/index-*.js', (route) => route.fulfill({ status: 404 }));
  await page.reload();
  await page.getByRole('button', { name: 'Restart Application' }).waitFor();
});
await close();
process.exit(code);
