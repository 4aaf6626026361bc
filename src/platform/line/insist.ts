/** Loads a part of the program without which the app can't go on: a request that a weak line cuts is made again. */
export function insistOn<Part>(load: () => Promise<Part>): Promise<Part> {
  return load().catch(load);
}
