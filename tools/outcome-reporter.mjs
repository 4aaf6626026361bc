import { writeFileSync } from 'node:fs';

/** Writes how each file has ended ("passed" or "failed") where `test.mjs` looks for it. */
export class OutcomeReporter {
  onTestRunEnd(modules, errors) {
    const file = process.env.TEST_OUTCOME;
    // An error outside of all tests may belong to any file: then nothing is said of them.
    if (!file || errors.length > 0) return;
    writeFileSync(file, JSON.stringify(modules.map((module) => [module.relativeModuleId, module.state()])));
  }
}
