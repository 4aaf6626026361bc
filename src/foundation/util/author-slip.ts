import { error } from './log.ts';

const told = new Set<string>();

/**
 * Tells the author of a configuration file, in the log, what is wrong in it and what follows from that. Each slip is told once,
 * however often the file is read.
 *
 * @param file its path, or what else leads the author to it
 * @param wrong a sentence, as `There is no class "Qel.Layer.Resorce".`
 * @param result a sentence too, as `The layer "Parcels" is missing on the map.`
 * @param tell `warn` for what may be meant so
 */
export function tellSlip(file: string, wrong: string, result: string, tell = error): void {
  const text = `${file}: ${wrong} ${result}`;
  if (told.has(text)) return;
  told.add(text);
  tell(text);
}
