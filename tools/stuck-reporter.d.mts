/*
 * Gives TypeScript the types of the reporter written in plain JavaScript.
 */
import type { Reporter } from 'vitest/reporters';

export const STUCK: number;
export class StuckReporter implements Reporter {}
