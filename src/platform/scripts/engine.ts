import engineAddress from '@jitl/quickjs-wasmfile-release-sync/wasm?url';
import type { QuickJSContext, QuickJSWASMModule } from 'quickjs-emscripten-core';
import { insistOn } from '../line/insist.ts';

/** Bytes that all scripts together may use. The engine can't tell how much each of its realms holds. */
const MEMORY_LIMIT = 128 * 1024 * 1024;
const MEMORY_PAGE = 64 * 1024;

let current: QuickJSWASMModule | null = null;
let loading: Promise<void> | null = null;

/**
 * An engine that an error of the page broke off in the middle of a call, as a full stack does. Its state can't
 * be trusted. It is only noted here, since a page without stack can't call anything.
 */
export const broken: { engine: QuickJSWASMModule | null } = { engine: null };

/** The library that the engine runs in; undefined before it is first needed. */
let library: Awaited<ReturnType<typeof importLibrary>> | undefined;

/** Left to itself, the library asks for the engine only when all its own parts have come, and for some of these only then. */
async function importVariant() {
  const variant = await import('@jitl/quickjs-wasmfile-release-sync');
  await Promise.all([variant.default.importModuleLoader(), variant.default.importFFI()]);
  return variant;
}

async function compileEngine(): Promise<WebAssembly.Module> {
  const response = await fetch(engineAddress);
  if (!response.ok) throw new Error(`${response.status} ${response.statusText}`);
  return WebAssembly.compile(await response.arrayBuffer());
}

function importLibrary() {
  return Promise.all([import('quickjs-emscripten-core'), importVariant(), compileEngine()]);
}

async function loadLibrary(): Promise<void> {
  library = await insistOn(importLibrary);
}

function startEngine(): Promise<QuickJSWASMModule> {
  const [{ newQuickJSWASMModuleFromVariant, newVariant }, { default: variant }, wasmModule] = library!;
  const wasmMemory = new WebAssembly.Memory({ initial: 256, maximum: MEMORY_LIMIT / MEMORY_PAGE });
  return newQuickJSWASMModuleFromVariant(newVariant(variant, { wasmModule, wasmMemory }));
}

export function loadEngine(): Promise<void> {
  dropBroken();
  if (loading) return loading;
  loading = (library ? startEngine() : loadLibrary().then(startEngine)).then(
    (engine) => {
      current = engine;
    },
    (error) => {
      loading = null;
      throw new Error(
        `The script host could not be loaded: ${error instanceof Error ? error.message : error}`,
      );
    },
  );
  return loading;
}

function dropBroken(): void {
  if (broken.engine === null) return;
  if (current === broken.engine) {
    current = null;
    loading = null;
  }
  broken.engine = null;
}

/** The engine in use; null before it is loaded. One that is missing or broken comes for the next script, which takes a moment. */
export function getEngine(): QuickJSWASMModule | null {
  if (!current || broken.engine) loadEngine().catch((error) => console.error(error));
  return current;
}

/**
 * Has every function that the host gave to a context answer a text with a text. The library's own way makes a
 * dozen objects per call and takes more than twice as long; live records are read through this one.
 */
export function answerTexts(
  engine: QuickJSWASMModule,
  context: QuickJSContext,
  answer: (text: string) => string,
): void {
  const ffi = engine.getFFI();
  const { module, ctx, cToHostCallbacks } = context as any;
  const pointer = ctx.value;
  const encoder = new TextEncoder();
  /** Gives 0, which the engine takes for undefined, when its memory has no room for the text. */
  const makeText = (text: string): number => {
    // A character takes three bytes at most, and a zero ends the text.
    const size = text.length * 3 + 1;
    const buffer = module._malloc(size);
    if (!buffer) return 0;
    const { written } = encoder.encodeInto(text, module.HEAPU8.subarray(buffer, buffer + size));
    module.HEAPU8[buffer + written] = 0;
    const result = ffi.QTS_NewString(pointer, buffer);
    module._free(buffer);
    return result;
  };
  cToHostCallbacks.callFunction = (_context: number, _self: number, _count: number, values: any): number => {
    const chars = ffi.QTS_GetString(pointer, ffi.QTS_ArgvGetJSValueConstPointer(values, 0));
    const text = module.UTF8ToString(chars);
    ffi.QTS_FreeCString(pointer, chars);
    return makeText(answer(text)) || makeText('!"out of memory"');
  };
}
