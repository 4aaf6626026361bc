declare module 'handlebars/lib/handlebars/compiler/base' {
  /** The tree of a template; its nodes are told apart by their `type`. */
  export function parse(text: string): Record<string, any>;
}
