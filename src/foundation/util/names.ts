import { publishAll, publishGlobal } from '../names/names.ts';
import * as aliases from './aliases.ts';
import * as basics from './basics.ts';
import { CssClassToggler } from './class-toggler.ts';
import { getDatePortion, setupDateWrapper } from './dates.ts';
import { debug, error, warn } from './log.ts';
import { fieldReplace, resolveFolderAliases } from './texts.ts';
import * as units from './units.ts';
import * as xml from './xml.ts';
import * as xmlJson from './xml-json.ts';

const { getName, getRootElement, ...utilities } = basics;
const { htmlEscape, xmlToObject: _inner, ...xmlFunctions } = xml;

publishAll('Qel.Map', { getName, getRootElement });
publishAll('Qel.Util', { ...utilities, ...xmlFunctions, ...xmlJson, ...aliases, ...units });
publishAll('Qel.Util', {
  error,
  Error: error,
  debug,
  Debug: debug,
  warn,
  Warn: warn,
  fieldReplace,
  resolveFolderAliases,
  ResolveFolderAliases: resolveFolderAliases,
  getXmlFromNode: xml.getNodeXml,
  getNodeOuterXml: xml.getNodeXml,
  getDatePortion,
});
publishAll('Qel.Core.DateTime', { setupDateWrapper });
publishAll('Qel.Toolkit.UI', { CssClassToggler });
publishGlobal('htmlEscape', htmlEscape);
