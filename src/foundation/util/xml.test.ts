/*
 * Fixes the behaviour of the XML helpers in three areas: finding and replacing nodes, escaping,
 * and the two ways of turning elements into objects. Most inputs are short literal documents that
 * go through the real parser, and the last test also sends its result through the serialiser and
 * back.
 */
import { expect, test } from 'vitest';
import {
  encodeXmlAttributeValue,
  encodeXmlName,
  encodeXmlValue,
  getChildNodeByName,
  getChildNodesByName,
  getNodeInnerXml,
  getNodeValue,
  getNodeXml,
  getXmlDom,
  htmlEscape,
  setField,
  setNodeValue,
  XML2JSON,
  xmlToObject,
} from './xml.ts';

const rootOf = (xml: string) => getXmlDom(xml).documentElement;

test('children are found by their exact name, and only immediate ones', () => {
  const root = rootOf('<Map><Layer/><Group><Style/></Group><Layer/></Map>');
  expect(getChildNodesByName(root, 'Layer')).toHaveLength(2);
  expect(getChildNodeByName(root, 'layer')).toBeNull();
  expect(getChildNodeByName(root, 'Style')).toBeNull();
  expect(getChildNodesByName(null, 'Layer')).toEqual([]);
});

test('the content of a node is read and replaced', () => {
  const document = getXmlDom('<a>one<b x="1">two</b></a>');
  const root = document.documentElement;
  // A document's own `textContent` is null by the DOM standard, so the helper has to go to the
  // root element to give the same text.
  expect([getNodeValue(root), getNodeValue(document)]).toEqual(['onetwo', 'onetwo']);
  expect(getNodeInnerXml(root)).toBe('one<b x="1">two</b>');
  setNodeValue(root, 5);
  expect([getNodeXml(root), getNodeInnerXml(root)]).toEqual(['<a>5</a>', '5']);
  setNodeValue(root, null);
  expect(getNodeValue(root)).toBe('');
  expect([getNodeValue(null), getNodeXml(null), getNodeInnerXml(null)]).toEqual([null, null, null]);
});

test('values are escaped for the place where they go', () => {
  // The ampersand must be replaced first. Otherwise the `&` of a freshly written `&lt;` would be
  // escaped again.
  expect(encodeXmlValue(`&lt; <"'>`)).toBe(`&amp;lt; &lt;"'&gt;`);
  expect(encodeXmlAttributeValue(`<"'>`)).toBe('&lt;&quot;&apos;&gt;');
  expect(encodeXmlName('Owner-name é')).toBe('Owner_name__');
  expect(encodeXmlValue(5)).toBe('5');
  expect(htmlEscape(`&<>"'/`)).toBe('&amp;&lt;&gt;&quot;&apos;&#x2F;');
});

// An empty attribute and an empty element become null, but an element holding only blanks becomes
// an empty text. An attribute and a child of the same name share one list, attribute first.
// Comments and CDATA sections are dropped, and so is a member called `__proto__`, which could
// otherwise replace the result's prototype.
test.each([
  ['<A><b>1</b><b> 2 </b><c>3</c></A>', { b: ['1', '2'], c: '3' }],
  ['<A x=""><b/><c>  </c><d e="1"> t </d></A>', { x: null, b: null, c: '', d: { e: '1', value: 't' } }],
  ['<A> one <b/> two </A>', { value: ['one', 'two'], b: null }],
  ['<A b="1"><!-- x --><![CDATA[y]]><b>2</b></A>', { b: ['1', '2'] }],
  ['<A>text</A>', { value: 'text' }],
  ['<A><__proto__ admin="1"/></A>', {}],
  ['<A/>', {}],
])('%s as an object', (xml, expected) => {
  expect(XML2JSON(rootOf(xml))).toEqual({ A: expected });
});

// Below the document, `A` is a child and is reduced to its text. Passed in directly, as in the
// table above, the same kind of element keeps its text under `value`.
test('a whole document is named "#document", and its leaves are simplified', () => {
  expect(XML2JSON(getXmlDom('<A> text </A>'))).toEqual({ '#document': { A: 'text' } });
  expect(XML2JSON(null)).toEqual({});
});

test('the other object form keeps text beside attributes as "text"', () => {
  expect(
    xmlToObject(rootOf('<Link Name="L"><Buffer Unit="ft">50</Buffer><To>R</To><To>S</To></Link>')),
  ).toEqual({
    Name: 'L',
    Buffer: { Unit: 'ft', text: '50' },
    To: ['R', 'S'],
  });
});

test('a field that XML can not hold leaves the others readable', () => {
  const row = rootOf('<Row/>');
  // The names with a leading digit, a blank, a percent sign, a colon or a multiplication sign must
  // vanish, while `Größe` stays. The control character is cut from every value.
  for (const name of ['APN', '1ST', 'A B', 'RATE %', 'A:B', 'Größe', '_ID', 'A-1.b', 'A×'])
    setField(row, name, 'a\u0007');
  // Reading the text back is the real proof, since `setAttribute` alone may accept what a parser
  // later rejects.
  const read = rootOf(getNodeXml(row)).attributes;
  expect([...read].map(({ name, value }) => name + value)).toEqual(['APNa', 'Größea', '_IDa', 'A-1.ba']);
});
