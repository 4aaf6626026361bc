/** Milliseconds without a word from any test after which a run counts as stuck; no test may take half as long. */
const LONGEST_SILENCE = 300_000;

/** The code with which a stuck run ends. */
export const STUCK = 75;

/** A page that hangs answers nobody, and the run would wait for it for ever: this ends it, and tells which file it was. */
export class StuckReporter {
  running = new Set();
  last = '';

  onTestRunStart() {
    this.hear();
  }

  onTestModuleQueued(module) {
    this.running.add(module.relativeModuleId);
    this.hear();
  }

  onTestCaseResult() {
    this.hear();
  }

  onTestModuleEnd(module) {
    this.running.delete(module.relativeModuleId);
    this.last = module.relativeModuleId;
    this.hear();
  }

  onTestRunEnd() {
    clearTimeout(this.timer);
  }

  hear() {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => {
      // What a finished file leaves behind can hold up the next one before it begins.
      const place = this.running.size > 0 ? `in ${[...this.running].join(', ')}` : `after ${this.last}`;
      console.error(`The tests are stuck ${place}.`);
      process.exit(STUCK);
    }, LONGEST_SILENCE);
  }
}
