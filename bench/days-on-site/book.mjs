/** Degrees by which a corner may lie beside the place that was tapped: some three pixels of the map. */
const NEAR = 2e-5;

/** The corners of a shape's text, without the one that closes a ring. */
const cornersOf = (text = '') => {
  const corners = [...text.matchAll(/(-?[\d.]+) (-?[\d.]+)/g)].map(([, x, y]) => [Number(x), Number(y)]);
  return /POLYGON/.test(text) ? corners.slice(1) : corners;
};

const isNear = ([x, y], [otherX, otherY]) => Math.abs(x - otherX) < NEAR && Math.abs(y - otherY) < NEAR;

/** Lists are the corners of a shape, in whatever order; texts and hashes of photos are compared as they are. */
function isSame(wanted, found) {
  if (!Array.isArray(wanted)) return String(wanted) === found;
  const corners = cornersOf(found);
  return (
    corners.length === wanted.length && wanted.every((corner) => corners.some((each) => isNear(corner, each)))
  );
}

/** Takes a record from one state to another. What a step doesn't touch stays, since a colleague may have changed it. */
function change(record, from, to) {
  if (!from || !to) {
    record.values = to;
    return;
  }
  const touched = Object.entries(to).filter(([name, value]) => value !== from[name]);
  record.values = { ...record.values, ...Object.fromEntries(touched) };
}

/**
 * What a person has entered, and what became of it as far as the person was told. It knows nothing of the app. Each text, photo and
 * shape is entered only once in a day, so that a record is found on the service by any value that it ever had.
 */
export class Book {
  #records = [];
  /** What "Undo" and "Redo" in the menu are about, as long as the page lives. */
  #done = [];
  #undone = [];

  /** A record that there may be one day. `more` is whatever the person wants to know of it. */
  begin(login, layer, more) {
    const record = { login, layer, values: null, entered: [], ...more };
    this.#records.push(record);
    return record;
  }

  /** A record that was there in the morning. */
  know(login, layer, key, values) {
    const known = this.#records.find(({ entered }) => entered[0]?.[1] === key);
    if (known) return known;
    const record = this.begin(login, layer);
    this.enter(record, '_QEL_ID', key);
    record.values = values;
    return record;
  }

  /** Whatever is typed, also if it is never saved. */
  enter(record, field, value) {
    record.entered.push([field, value]);
  }

  /** The person was told that the record is saved like this or, with null, that it is deleted. */
  save(record, values) {
    // What changes nothing can't be undone.
    if (JSON.stringify(values) === JSON.stringify(record.values)) return;
    this.#done.push({ record, from: record.values, to: values });
    this.#undone = [];
    record.values = values;
  }

  get canUndo() {
    return this.#done.length > 0;
  }

  get canRedo() {
    return this.#undone.length > 0;
  }

  undo() {
    const step = this.#done.pop();
    change(step.record, step.to, step.from);
    this.#undone.push(step);
  }

  redo() {
    const step = this.#undone.pop();
    change(step.record, step.from, step.to);
    this.#done.push(step);
  }

  /** A colleague has changed a field of a record. */
  hear(record, field, value) {
    this.enter(record, field, value);
    record.values = { ...record.values, [field]: value };
  }

  /** Whether undo or redo would bring back an earlier value of a field, or take its record away. */
  isInSteps(record, field) {
    return [...this.#done, ...this.#undone].some(
      (step) => step.record === record && (!step.from || !step.to || step.from[field] !== step.to[field]),
    );
  }

  /** A new page has nothing to undo. */
  turnPage() {
    this.#done = [];
    this.#undone = [];
  }

  /** How many records there have to be, and how many must not. */
  get counts() {
    const there = this.#records.filter(({ values }) => values).length;
    return [there, this.#records.filter(({ entered }) => entered.length > 0).length - there];
  }

  /** Records that the person could find again. */
  saved(login, layer) {
    return this.#records.filter((each) => each.login === login && each.layer === layer && each.values);
  }

  /**
   * What is not as the person was told, and what has changed that nobody touched. Both tables hold the rows of the service by login and
   * layer, as they were in the morning and as they are now.
   */
  faults(morning, evening) {
    const faults = [];
    const isOf = (row) => (record) => record.entered.some(([field, value]) => isSame(value, row[field]));
    for (const [table, rows] of evening) {
      const records = this.#records.filter(({ login, layer }) => table === `${login} ${layer}`);
      for (const record of records) {
        const { values, entered } = record;
        const found = rows.filter((row) => isOf(row)(record));
        const name = `${table}: ${JSON.stringify(values ?? Object.fromEntries(entered))}`;
        if (!values && found.length > 0) faults.push(`Is there, but was deleted or never saved: ${name}`);
        if (!values) continue;
        if (found.length !== 1) faults.push(`${found.length} times on the service: ${name}`);
        for (const [field, value] of Object.entries(found.length === 1 ? values : {})) {
          if (!isSame(value, found[0][field]))
            faults.push(`${field} is ${JSON.stringify(found[0][field])}: ${name}`);
        }
      }
      const untouched = (all) =>
        all.filter((row) => !records.some(isOf(row))).map((row) => JSON.stringify(row));
      const [before, now] = [untouched(morning.get(table)), untouched(rows)];
      for (const row of before)
        if (!now.includes(row)) faults.push(`Nobody has touched this ${table}: ${row}`);
      for (const row of now)
        if (!before.includes(row)) faults.push(`Nobody has entered this ${table}: ${row}`);
    }
    return faults;
  }
}
