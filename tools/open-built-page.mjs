/**
 * Opens the built product once in Chromium, and fails when the page reports an error, wants something that its content policy
 * forbids, or never becomes usable.
 */
import { serveBuiltPage } from './built-page.mjs';

const { address, browser, close } = await serveBuiltPage();
const page = await browser.newPage({ viewport: { width: 390, height: 844 } });
const errors = [];
page.on('pageerror', (error) => errors.push(String(error)));
const VIOLATION = 'Forbidden by the content policy:';
await page.addInitScript((word) => {
  addEventListener('securitypolicyviolation', ({ violatedDirective, blockedURI }) =>
    console.error(word, violatedDirective, blockedURI),
  );
}, VIOLATION);
page.on('console', (message) => {
  if (message.text().startsWith(VIOLATION)) errors.push(message.text());
});
let failure;
try {
  await page.goto(address);
  const login = page.frameLocator('iframe').getByRole('button', { name: 'Log in' });
  await login.click({ timeout: 60_000 });
  await page.waitForSelector('[data-ready="true"]', { state: 'attached', timeout: 60_000 });
  if (errors.length > 0) failure = errors.join('\n');
} catch (error) {
  failure = [String(error), ...errors].join('\n');
}
await close();
if (failure) {
  console.error(`The built page does not start:\n${failure}`);
  process.exit(1);
}
console.log('The built page starts.');
process.exit(0);
