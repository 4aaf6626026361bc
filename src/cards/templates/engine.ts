import { parse } from 'handlebars/lib/handlebars/compiler/base';
import { textOf, warn } from '../../foundation/util/log.ts';
import { encodeInAddress, linkIn } from './app-links.ts';

/**
 * The template engine: mustache-style texts in, markup out. A template is read once into a tree of small functions; no
 * code is made at run time, so a page whose content policy forbids that shows its cards all the same. Templates read own
 * members of what they are given and nothing that objects inherit.
 */
export type Template = (context: unknown, options?: RunOptions) => string;

interface RunOptions {
  /** Values under names with "@" in front. */
  data?: Data;
  /**
   * Writes a value of an escaping placeholder; markup is escaped by default. `path` is the placeholder's text, `before` the
   * template's own text before it, from the last tag on.
   */
  write?: (text: string, path: string, before: string) => string;
  /** Writes the template's own text, which needs no escaping. */
  writeOwn?: (text: string) => string;
  /** Hears of each name that the template reads and that isn't there. */
  miss?: Miss;
}

/** `container` is the object that has no member of that name, `path` the whole text that leads there. */
type Miss = (container: unknown, name: string, path: string) => void;

type Data = Record<string, unknown>;

/** What a block is repeated for, and values under names with "@" in front. */
export type Item = readonly [context: unknown, data?: Data];

/** What a helper is given beside its arguments. */
export interface HelperCall {
  context: any;
  /** The named arguments in their order. */
  named: ReadonlyMap<string, unknown>;
  isBlock: boolean;
  /** The markup of the block, for another context where one is given. */
  block(context?: unknown, data?: Data): string;
  /** The markup of the block for one item after the other, as far as the template may repeat itself. */
  repeat(items: Iterable<Item>): string;
  /** The markup of the part after "else"; empty when there is none. */
  inverse(context?: unknown): string;
}

/** `values` are the positional arguments. What a helper gives outside a block is a value like any other. */
export type Helper = (call: HelperCall, ...values: any[]) => unknown;

const helpers = new Map<string, Helper>();

/** Every template sees the helper, also those compiled before. */
export function registerHelper(name: string, helper: Helper): void {
  helpers.set(name, helper);
}

/** Templates that are part of the build, by their exact names. */
export const precompiledTemplates = new Map<string, Template>();

/**
 * How often a run of a template may repeat its blocks, all in all: blocks within blocks are soon billions. A thousand characters
 * of markup count as much as a block.
 */
const MOST_REPEATS = 20_000;

interface Budget {
  left: number;
}

function repeatWithin(budget: Budget, items: Iterable<Item>, run: (item: Item) => string): string {
  let markup = '';
  for (const item of items) {
    if (budget.left <= 0) break;
    const part = run(item);
    markup += part;
    const { left } = budget;
    budget.left -= 1 + part.length / 1000;
    if (left > 0 && budget.left <= 0) warn('A template repeats itself too often. The rest is left out.');
  }
  return markup;
}

/** The items of a list, or the members of an object. */
function* itemsOf(collection: Record<string, unknown> | readonly unknown[]): Generator<Item> {
  const isList = Array.isArray(collection);
  const entries = isList ? collection : Object.entries(collection);
  const last = entries.length - 1;
  for (let index = 0; index <= last; index++) {
    const [key, item] = isList ? [index, entries[index]] : entries[index];
    yield [item, { index, key, first: index === 0, last: index === last }];
  }
}

interface Scope {
  context: any;
  parent: Scope | null;
  budget: Budget;
  data: Data;
  /** Names that a block gave to its item and key. */
  locals: ReadonlyMap<string, unknown> | null;
  write: RunOptions['write'];
  writeOwn: RunOptions['writeOwn'];
  miss: Miss | undefined;
}

/** A piece of a template, ready to be run. */
type Piece = (scope: Scope) => string;
type Read = (scope: Scope) => unknown;

/** A node of the parser's tree, of any kind. */
type Node = Record<string, any>;

const ESCAPES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#x27;',
  '`': '&#x60;',
  '=': '&#x3D;',
};

export function escapeMarkup(text: string): string {
  return text.replace(/[&<>"'`=]/g, (character) => ESCAPES[character]);
}

/** False, nothing, zero, not-a-number and the empty text are false; all else is true, an empty list included. */
export function isTruthy(value: unknown): boolean {
  return Boolean(value);
}

function writtenText(value: unknown): string {
  return value == null || value === false ? '' : textOf(value);
}

function member(value: any, name: string): unknown {
  const isContainer = value !== null && (typeof value === 'object' || typeof value === 'string');
  return isContainer && Object.hasOwn(value, name) ? value[name] : undefined;
}

function inner(scope: Scope, context: unknown, data?: Data, locals?: Scope['locals']): Scope {
  return {
    context,
    parent: scope,
    budget: scope.budget,
    data: data ? Object.assign(Object.create(scope.data), data) : scope.data,
    locals: locals ?? null,
    write: scope.write,
    writeOwn: scope.writeOwn,
    miss: scope.miss,
  };
}

function readPath({ data, depth, parts, original }: Node): Read {
  const names: string[] = parts;
  const isLocal = !data && depth === 0 && !/^(this\b|\.)/.test(original);
  return (scope) => {
    let from = scope;
    for (let i = 0; i < depth && from.parent; i++) from = from.parent;
    let value: unknown = from.context;
    let position = 0;
    if (data) value = from.data[names[position++]];
    else if (isLocal) {
      for (let outer: Scope | null = scope; outer; outer = outer.parent) {
        if (!outer.locals?.has(names[0])) continue;
        value = outer.locals.get(names[position++]);
        break;
      }
    }
    for (; position < names.length && value != null; position++) {
      const next = member(value, names[position]);
      if (next === undefined) scope.miss?.(value, names[position], original);
      value = next;
    }
    return value;
  };
}

function readExpression(node: Node): Read {
  switch (node.type) {
    case 'PathExpression':
      return readPath(node);
    case 'SubExpression':
      return callHelper(node, null);
    case 'StringLiteral':
    case 'NumberLiteral':
    case 'BooleanLiteral':
      return () => node.value;
    case 'NullLiteral':
      return () => null;
    case 'UndefinedLiteral':
      return () => undefined;
    default:
      throw new Error(`Template: "${node.type}" can't stand for a value`);
  }
}

/** The name under which a helper would be looked up; nothing for a path of several steps. */
function helperNameOf({ path }: Node): string | null {
  if (path.type !== 'PathExpression') return String(path.value);
  return path.data || path.depth > 0 || path.parts.length !== 1 || /^(this\b|\.)/.test(path.original)
    ? null
    : path.parts[0];
}

interface BlockPieces {
  program: Piece;
  inverse: Piece;
  /** Names between the bars of `as |item key|`. */
  locals: string[];
}

function callHelper(node: Node, block: BlockPieces | null): Read {
  const name = helperNameOf(node);
  const values = (node.params as Node[]).map(readExpression);
  const named = ((node.hash?.pairs ?? []) as Node[]).map(
    ({ key, value }) => [key, readExpression(value)] as const,
  );
  const readPlain = node.path.type === 'PathExpression' ? readPath(node.path) : () => node.path.value;
  return (scope) => {
    const helper = name === null ? undefined : helpers.get(name);
    if (!helper) {
      if (values.length || named.length)
        throw new Error(`Template: there is no helper "${node.path.original}"`);
      const value = readPlain(scope);
      return block ? runSection(scope, value, block) : value;
    }
    const runBlock = (context: unknown = scope.context, data?: Data) => {
      if (!block) return '';
      const locals = block.locals.length
        ? new Map(block.locals.map((local, i) => [local, i === 0 ? context : (data?.key ?? data?.index)]))
        : null;
      // A block for the same context is no step outwards for "../".
      if (context === scope.context && !data && !locals) return block.program(scope);
      return block.program(inner(scope, context, data, locals));
    };
    return helper(
      {
        context: scope.context,
        named: new Map(named.map(([key, read]) => [key, read(scope)])),
        isBlock: block !== null,
        block: runBlock,
        repeat: (items) => repeatWithin(scope.budget, items, (item) => runBlock(...item)),
        inverse: (context = scope.context) =>
          block?.inverse(context === scope.context ? scope : inner(scope, context)) ?? '',
      },
      ...values.map((read) => read(scope)),
    );
  };
}

/** A block that names no helper: a list is gone through, an object becomes the context, true keeps the context. */
function runSection(scope: Scope, value: unknown, { program, inverse }: BlockPieces): string {
  if (Array.isArray(value)) {
    if (value.length === 0) return inverse(scope);
    return repeatWithin(scope.budget, itemsOf(value), (item) => program(inner(scope, ...item)));
  }
  if (value == null || value === false) return inverse(scope);
  return program(value === true ? scope : inner(scope, value));
}

function compileStatement(node: Node): Piece {
  switch (node.type) {
    case 'ContentStatement':
      return ({ writeOwn }) => (writeOwn ? writeOwn(node.value) : node.value);
    case 'CommentStatement':
      return () => '';
    case 'MustacheStatement': {
      const read = callHelper(node, null);
      const path = node.path.original;
      if (!node.escaped) return (scope) => writtenText(read(scope));
      const link = linkIn(node.before);
      return (scope) => {
        const text = writtenText(read(scope));
        if (scope.write) return scope.write(text, path, node.before);
        return escapeMarkup(link ? encodeInAddress(text, link) : text);
      };
    }
    case 'BlockStatement': {
      const program = compileProgram(node.program);
      const read = callHelper(node, {
        program,
        inverse: compileProgram(node.inverse),
        locals: node.program?.blockParams ?? [],
      });
      return (scope) => writtenText(read(scope));
    }
    case 'PartialStatement':
      return (scope) => {
        const template = precompiledTemplates.get(node.name.original);
        if (!template) throw new Error(`Template: there is no template "${node.name.original}" to put in`);
        const context = node.params[0] ? readExpression(node.params[0])(scope) : scope.context;
        const { data, write, writeOwn, miss } = scope;
        return template(context, { data, write, writeOwn, miss });
      };
    default:
      throw new Error(`Template: "${node.type}" is not supported`);
  }
}

function compileProgram(program: Node | null | undefined): Piece {
  const pieces = ((program?.body ?? []) as Node[]).map(compileStatement);
  return (scope) => {
    let markup = '';
    for (const piece of pieces) markup += piece(scope);
    return markup;
  };
}

/** Notes on each placeholder what stands before it, from the last tag on. Gives the same for what follows. */
function noteTextBefore(program: Node | null | undefined, begun = ''): string {
  let before = begun;
  for (const node of (program?.body ?? []) as Node[]) {
    if (node.type === 'ContentStatement') {
      before += node.value;
      before = before.slice(Math.max(0, before.lastIndexOf('<')));
    } else if (node.type === 'BlockStatement') {
      noteTextBefore(node.inverse, before);
      before = noteTextBefore(node.program, before);
    } else node.before = before;
  }
  return before;
}

/** Fails when the text can't be read; what it makes fails when a helper or a named template is missing. */
export function compileTemplate(text: string): Template {
  const tree = parse(text);
  noteTextBefore(tree);
  const program = compileProgram(tree);
  return (context, { data = {}, write, writeOwn, miss } = {}) =>
    program({
      context,
      parent: null,
      budget: { left: MOST_REPEATS },
      data: { root: context, ...data },
      locals: null,
      write,
      writeOwn,
      miss,
    });
}

registerHelper('each', ({ repeat, inverse }, collection) => {
  const isEmpty =
    typeof collection !== 'object' || collection === null || Object.keys(collection).length === 0;
  return isEmpty ? inverse() : repeat(itemsOf(collection));
});

registerHelper('with', ({ block, inverse }, value) =>
  isTruthy(value) && !(Array.isArray(value) && value.length === 0) ? block(value) : inverse(),
);

registerHelper('lookup', (_call, container, name) => member(container, textOf(name)));
