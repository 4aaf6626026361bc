import { existsSync, readFileSync } from 'node:fs';
import type { Plugin, ResolvedConfig } from 'vite';
import { type Settings, settingsOf } from '../src/start/product-settings.ts';

/** Stands for the address of the page, which nobody knows when it is built. */
export const PAGE = 'https://page.invalid/';

/** The file with a product's own settings is named after the mode of its build. */
function readSettings(mode: string): Partial<Settings> {
  const file = `settings/${mode}.json`;
  const url = new URL(`../${file}`, import.meta.url);
  if (!existsSync(url)) return {};
  const own: Partial<Settings> = JSON.parse(readFileSync(url, 'utf8'));
  const known = settingsOf({}, PAGE);
  for (const [name, value] of Object.entries(own)) {
    if (!Object.hasOwn(known, name)) throw new Error(`${file}: there is no setting "${name}".`);
    const isFolder = ['serviceAddress', 'dataCentreAddress', 'cacheDomainName'].includes(name);
    if (isFolder && value && !/^https?:\/\/.+\/$/.test(String(value)))
      throw new Error(`${file}: "${name}" is an address that begins with "https://" and ends with "/".`);
  }
  return own;
}

/** Under this name the page finds them. */
const OWN_SETTINGS = 'import.meta.env.PRODUCT_SETTINGS';

/** Puts the product's own settings into the page. */
export function productSettings(): Plugin {
  return {
    name: 'product-settings',
    // Whoever builds for a check brings them along.
    config: ({ define }, { mode }) => ({
      define: { [OWN_SETTINGS]: JSON.stringify(readSettings(mode)), ...define },
    }),
  };
}

/** All settings that a build puts into its page. */
export const builtSettings = ({ define }: ResolvedConfig): Settings =>
  settingsOf(JSON.parse(define?.[OWN_SETTINGS]), PAGE);
