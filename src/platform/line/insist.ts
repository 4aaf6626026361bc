/** Milliseconds before each further try: at once, and when a line that was gone for a moment is back. */
const PAUSES = [0, 1000];

/** Loads a part of the program without which the app can't go on: a request that a weak line cuts is made again. */
export async function insistOn<Part>(load: () => Promise<Part>): Promise<Part> {
  for (const pause of PAUSES) {
    try {
      return await load();
    } catch {
      await new Promise((resolve) => setTimeout(resolve, pause));
    }
  }
  return load();
}
