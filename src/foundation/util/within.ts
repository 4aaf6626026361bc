/** What the promise gives, or undefined when that takes longer than so many milliseconds. */
export async function within<Answer>(
  milliseconds: number,
  promise: Promise<Answer>,
): Promise<Answer | undefined> {
  let timer: number | undefined;
  const end = new Promise<undefined>((resolve) => {
    timer = window.setTimeout(resolve, milliseconds);
  });
  try {
    return await Promise.race([promise, end]);
  } finally {
    clearTimeout(timer);
  }
}
