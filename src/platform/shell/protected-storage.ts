import { answerOf, openStores, whenWritten } from '../database/indexed-db.ts';
import { findPlugin, whenDeviceReady } from './runtime.ts';

/** Single texts that survive restarts and never lie on the device in the clear: the login token, the session. */
interface ProtectedStorage {
  /** Null when nothing is stored under the key. */
  get(key: string): Promise<string | null>;
  set(key: string, text: string): Promise<void>;
  remove(key: string): Promise<void>;
  clear(): Promise<void>;
}

const STORAGE_NAME = 'field-client';

/** Calls a plugin operation that takes a success and a failure callback first. */
function ask<T>(plugin: any, operation: string, ...values: string[]): Promise<T> {
  return new Promise((resolve, reject) => {
    plugin[operation](resolve, (failure: unknown) => reject(new Error(String(failure))), ...values);
  });
}

/** The phone's key store. Opening fails on a device that has none, as one without a screen lock. */
async function openDeviceStorage(SecureStorage: any): Promise<ProtectedStorage> {
  const plugin = await new Promise<any>((resolve, reject) => {
    const opened = new SecureStorage(() => queueMicrotask(() => resolve(opened)), reject, STORAGE_NAME);
  });
  return {
    async get(key) {
      const keys = await ask<string[]>(plugin, 'keys');
      return keys.includes(key) ? ask<string>(plugin, 'get', key) : null;
    },
    async set(key, text) {
      await ask(plugin, 'set', key, text);
    },
    async remove(key) {
      const keys = await ask<string[]>(plugin, 'keys');
      if (keys.includes(key)) await ask(plugin, 'remove', key);
    },
    async clear() {
      await ask(plugin, 'clear');
    },
  };
}

/** One that is damaged counts as missing: nothing could be kept any more. */
const findKey = async (keys: IDBObjectStore): Promise<CryptoKey | undefined> => {
  const key: CryptoKey | undefined = await answerOf(keys.get('secret'));
  return key?.type === 'secret' ? key : undefined;
};

async function openKey(database: IDBDatabase): Promise<CryptoKey> {
  const kept = await findKey(database.transaction('keys').objectStore('keys'));
  if (kept) return kept;
  const uses: KeyUsage[] = ['encrypt', 'decrypt'];
  const made = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, uses);
  // Read and write in one transaction, so that two tabs agree on one key.
  const agreeing = database.transaction('keys', 'readwrite');
  const agreed = whenWritten(agreeing);
  const keys = agreeing.objectStore('keys');
  const known = await findKey(keys);
  if (!known) keys.put(made, 'secret');
  await agreed;
  return known ?? made;
}

/** Binds an encrypted text to its name: under another name it can't be read. */
const parametersFor = (name: string, iv: Uint8Array<ArrayBuffer>) => ({
  name: 'AES-GCM',
  iv,
  additionalData: new TextEncoder().encode(name),
});

/** Encrypts with a key that the browser keeps and never hands out, not even to the page. */
async function openEncryptedStorage(): Promise<ProtectedStorage> {
  const database = await openStores(STORAGE_NAME, ['keys', 'texts'], () => {
    opened = undefined;
  });

  let secret: Promise<CryptoKey> | undefined;
  /** Whoever finds no text needs none: the first login doesn't wait until a key is on the disk. */
  const key = (): Promise<CryptoKey> => {
    secret ??= openKey(database).catch((failure) => {
      secret = undefined;
      throw failure;
    });
    return secret;
  };

  const change = (make: (texts: IDBObjectStore) => void): Promise<void> => {
    const transaction = database.transaction('texts', 'readwrite');
    make(transaction.objectStore('texts'));
    return whenWritten(transaction);
  };

  return {
    async get(name) {
      const entry = await answerOf(database.transaction('texts').objectStore('texts').get(name));
      if (!entry) return null;
      const secretKey = await key();
      try {
        const text = await crypto.subtle.decrypt(parametersFor(name, entry.iv), secretKey, entry.data);
        return new TextDecoder().decode(text);
      } catch {
        console.warn(`Protected storage: the text "${name}" can not be read any more and counts as missing.`);
        return null;
      }
    },
    async set(name, text) {
      const iv = crypto.getRandomValues(new Uint8Array(12));
      const content = new TextEncoder().encode(text);
      const data = await crypto.subtle.encrypt(parametersFor(name, iv), await key(), content);
      await change((texts) => texts.put({ iv, data }, name));
    },
    remove: (name) => change((texts) => texts.delete(name)),
    clear: () => change((texts) => texts.clear()),
  };
}

/** For a page that the browser refuses encryption, as one loaded over plain HTTP: kept until the page goes. */
function openMemoryStorage(): ProtectedStorage {
  const texts = new Map<string, string>();
  return {
    get: async (key) => texts.get(key) ?? null,
    set: async (key, text) => void texts.set(key, text),
    remove: async (key) => void texts.delete(key),
    clear: async () => texts.clear(),
  };
}

/** Opens what the device has; everyone else uses `protectedStorage`. */
export async function openStorage(): Promise<ProtectedStorage> {
  await whenDeviceReady();
  const SecureStorage = findPlugin('cordova.plugins.SecureStorage');
  if (SecureStorage) {
    try {
      return await openDeviceStorage(SecureStorage);
    } catch (error) {
      console.warn(
        'Protected storage: the device key store can not be used, the web view keeps the texts.',
        error,
      );
    }
  }
  return globalThis.crypto?.subtle && globalThis.indexedDB ? openEncryptedStorage() : openMemoryStorage();
}

let opened: Promise<ProtectedStorage> | undefined;

function storage(): Promise<ProtectedStorage> {
  opened ??= openStorage().catch((error) => {
    opened = undefined;
    throw error;
  });
  return opened;
}

export const protectedStorage: ProtectedStorage = {
  get: async (key) => (await storage()).get(key),
  set: async (key, text) => (await storage()).set(key, text),
  remove: async (key) => (await storage()).remove(key),
  clear: async () => (await storage()).clear(),
};
