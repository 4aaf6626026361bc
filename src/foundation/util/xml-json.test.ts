/*
 * Pins down how objects become XML and how rows are picked out of server answers, comparing the
 * results with literal text or values. Every test builds its own documents and answers, so none
 * depends on the order in which they run. Parsing, serialising and XSLT come from the test
 * environment, which has to provide the browser classes for them.
 */
import { expect, test } from 'vitest';
import { getNodeXml, getXmlDom } from './xml.ts';
import {
  getFirstRow,
  getHashCode,
  getRecordSet,
  getRowAt,
  json2xml,
  surfaceTransformerPathGenerator,
  transformToXML,
  transformXml,
} from './xml-json.ts';

// An object whose names all begin with digits is treated like a list, so `{ 0: 1, 1: … }` gives
// two `P` children. An empty object and null count as lists without items and leave no child at
// all. With false, only the top members become elements: `c` lies one level down and stays an
// attribute.
test.each([
  [{ Name: 'a', Params: { x: 1 } }, true, '<R Name="a"><Params x="1"/></R>'],
  [{ P: [1, 2] }, true, '<R><P>1</P><P>2</P></R>'],
  [{ P: { 0: 1, 1: { y: true } } }, true, '<R><P>1</P><P y="true"/></R>'],
  [{ P: {}, Q: null, R: undefined }, true, '<R/>'],
  [{ 'a b': '<', '1st': 2 }, true, '<R a_b="&lt;" _1st="2"/>'],
  [{ a: 1, b: { c: 2 } }, false, '<R><a>1</a><b c="2"/></R>'],
])('%o (attributes: %s) is written as %s', (source, useAttributes, expected) => {
  const document = getXmlDom('<R/>');
  expect(getNodeXml(json2xml(document, source, document.documentElement, useAttributes))).toBe(expected);
  // Here the flag stands in the element's place, so the document's root is filled. A fresh
  // document is needed because the first call has already added children to the other one.
  expect(getNodeXml(json2xml(getXmlDom('<R/>'), source, useAttributes))).toBe(expected);
});

test('a stylesheet gets its parameters', () => {
  const stylesheet = `<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
    <xsl:param name="unit"/><xsl:template match="/a"><b><xsl:value-of select="."/><xsl:value-of select="$unit"/></b></xsl:template>
  </xsl:stylesheet>`;
  expect(transformXml('<a>5</a>', stylesheet, { unit: 'm' })).toContain('<b>5m</b>');
});

// For "abc" the hash goes 97, then 194 ^ 98 = 160, then 320 ^ 99 = 291.
test.each([
  ['', 0],
  ['abc', 291],
  ['parcels of a whole county', 1417984145],
])('the hash of "%s" is %d', (text, hash) => {
  expect(getHashCode(text)).toBe(hash);
});

test('rows are found in every form of an answer', () => {
  const single = { Response: { Results: { Data: { Row: { a: 1 } } } } };
  expect(getRecordSet(0, single)).toBe(single.Response.Results);
  expect([getRecordSet(1, single), getRecordSet(0, null)]).toEqual([null, null]);
  // The first record set is empty on purpose: it exists, yet has no first row.
  const chained = { Response: { Results: { RecordSet: [{}, { Data: { Row: [{ a: 1 }, { a: 2 }] } }] } } };
  const rows = getRecordSet(1, chained);
  expect([getFirstRow(rows), getRowAt(rows, 1)]).toEqual([{ a: 1 }, { a: 2 }]);
  expect([getRowAt(getRecordSet(0, single), 0), getRowAt(getRecordSet(0, single), 1)]).toEqual([
    { a: 1 },
    null,
  ]);
  expect(getFirstRow(getRecordSet(0, chained))).toBeNull();
});

// Exactly two parts are required with one of the separators; three parts give an empty path, not a
// shortened one.
test.each([
  ['Acct/Parcels', 'Acct/Transformers/RecordTransformer_Acct_Parcels_App1_Card.xml'],
  ['Acct\\Parcels', 'Acct/Transformers/RecordTransformer_Acct_Parcels_App1_Card.xml'],
  ['Acct/Sub/Parcels', ''],
  ['', ''],
])('the transformer of %s lies at "%s"', (resourceName, path) => {
  expect(surfaceTransformerPathGenerator(resourceName, 'App1', 'Card')).toBe(path);
});

test('a record is written as one element per member', () => {
  expect(transformToXML({ PIN: '1', AREA: 2.5 })).toBe('<record><PIN>1</PIN><AREA>2.5</AREA></record>');
});
