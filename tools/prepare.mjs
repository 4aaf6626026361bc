import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { findChromium } from './chromium.mjs';

/** The project's folder; every command runs there, wherever it was called from. */
export const projectFolder = fileURLToPath(new URL('..', import.meta.url));

/** Runs a command in the project's folder with its output on this terminal, and gives its exit code. */
export function run(command, args, env = {}) {
  const result = spawnSync(command, args, {
    cwd: projectFolder,
    stdio: 'inherit',
    env: { ...process.env, ...env },
    shell: process.platform === 'win32',
  });
  if (result.error) throw result.error;
  return result.status ?? 1;
}

/** Runs one of Vite's commands in the same way; without arguments the dev server. */
export function runVite(...args) {
  return run(process.execPath, [`${projectFolder}node_modules/vite/bin/vite.js`, ...args]);
}

/** Installs the packages when there are none yet, or when the lock file has changed since the last time. */
export function preparePackages() {
  const lock = createHash('sha256')
    .update(readFileSync(`${projectFolder}package-lock.json`))
    .digest('hex');
  const mark = `${projectFolder}node_modules/.installed-lock`;
  const isInstalled = () => existsSync(mark) && readFileSync(mark, 'utf8') === lock;
  if (isInstalled()) return;
  const endTurn = waitForTurn(`${projectFolder}.installing`);
  if (!isInstalled()) {
    console.log('Installing packages ...');
    const code = run('npm', ['ci', '--include=dev', '--no-audit', '--no-fund', '--loglevel=error']);
    if (code !== 0) {
      endTurn();
      process.exit(code);
    }
    writeFileSync(mark, lock);
  }
  endTurn();
}

/**
 * The app and the tests may be started side by side on a fresh machine, and two installations would destroy each other.
 * The file holds the number of the process whose turn it is. Gives the function that ends this one's turn.
 */
function waitForTurn(file) {
  let isTold = false;
  for (;;) {
    try {
      writeFileSync(file, String(process.pid), { flag: 'wx' });
      return () => rmSync(file, { force: true });
    } catch (error) {
      if (error.code !== 'EEXIST') throw error;
    }
    if (!isRunning(file)) rmSync(file, { force: true });
    else if (!isTold) {
      isTold = true;
      console.log(`Packages are being installed already; waiting for that. If they are not, delete ${file}`);
    }
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 300);
  }
}

/** Whether another process that the file names is still there. In a container each start may get the same number. */
function isRunning(file) {
  try {
    const id = Number(readFileSync(file, 'utf8'));
    return id !== process.pid && process.kill(id, 0);
  } catch {
    return false;
  }
}

/** Makes sure that there is a Chromium to test with: Debian's package where it can be installed. */
export function prepareChromium() {
  if (findChromium()) return;
  const canInstall = process.getuid?.() === 0 && existsSync('/usr/bin/apt-get');
  if (canInstall) {
    console.log('Installing Chromium ...');
    const quiet = { DEBIAN_FRONTEND: 'noninteractive' };
    run('apt-get', ['update', '-qq'], quiet);
    run('apt-get', ['install', '-y', '-qq', 'chromium', 'fonts-dejavu-core'], quiet);
  }
  if (findChromium()) return;
  console.error(
    'The tests need Chromium: install it so that "chromium" is on PATH, or set CHROMIUM_PATH to its file.',
  );
  process.exit(1);
}
