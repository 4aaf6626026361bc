import { publishAll, publishGlobal } from '../names/names.ts';
import * as basics from './basics.ts';
import { debug, error, warn } from './log.ts';
import { fieldReplace, resolveFolderAliases } from './texts.ts';
import * as xml from './xml.ts';

const { getName, getRootElement, ...utilities } = basics;
publishAll('Qel.Util', utilities);
publishAll('Qel.Map', { getName, getRootElement });
publishAll('Qel.Util', { error, Error: error, debug, Debug: debug, warn, Warn: warn });
publishAll('Qel.Util', {
  fieldReplace,
  resolveFolderAliases,
  ResolveFolderAliases: resolveFolderAliases,
});

const { htmlEscape, ...xmlFunctions } = xml;
publishAll('Qel.Util', {
  ...xmlFunctions,
  getXmlFromNode: xml.getNodeXml,
  getNodeOuterXml: xml.getNodeXml,
});
publishGlobal('htmlEscape', htmlEscape);
