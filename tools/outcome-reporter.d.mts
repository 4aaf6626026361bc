/*
 * Types the plain JavaScript reporter for TypeScript importers.
 */
import type { Reporter } from 'vitest/reporters';

/**
 * May stay empty, since Reporter's hooks are optional.
 */
export class OutcomeReporter implements Reporter {}
