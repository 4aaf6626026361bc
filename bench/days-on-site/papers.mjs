import { createRequire } from 'node:module';

const sharp = createRequire(import.meta.url)('sharp');

/** Photos are of one colour each, which outlives that the app makes them smaller. */
const LEVELS = [16, 48, 80, 112, 144, 176, 208, 240];
const colourNumber = (number) => [0, 1, 2].map((digit) => LEVELS[Math.floor(number / 8 ** digit) % 8]);

const photoOf = (number) => {
  const [r, g, b] = colourNumber(number);
  return sharp({ create: { width: 1600, height: 1200, channels: 3, background: { r, g, b } } })
    .jpeg()
    .toBuffer();
};

export async function colourOf(photo) {
  const { channels } = await sharp(photo).stats();
  const nearest = (mean) => LEVELS.toSorted((a, b) => Math.abs(a - mean) - Math.abs(b - mean))[0];
  return channels
    .slice(0, 3)
    .map(({ mean }) => nearest(mean))
    .join();
}

// How each field is filled in, and what it then holds. `number` is never given twice in a day.

const text = (textOf) => async (person, name, number) => {
  const value = textOf(number);
  await person.write(selectorOf(name), value);
  return value;
};

const photo = (button) => async (person, _name, number) => {
  const images = person.page.locator('form img[src^=blob], form img[src^=data]');
  const shown = () => images.evaluateAll((all) => all.map(({ src }) => src).join());
  const before = await shown();
  const choosing = person.page.waitForEvent('filechooser');
  await person.tap('', button);
  await (await choosing).setFiles({
    name: 'photo.jpg',
    mimeType: 'image/jpeg',
    buffer: await photoOf(number),
  });
  await person.until(async () => (await shown()) !== before);
  return colourNumber(number).join();
};

const ADD = 'form .card-section > .title-block a:has(.fa-plus)';

/** One more section, for somebody who was met: the name, and a photo of the card. */
const someone = async (person, _name, number, before = '') => {
  await person.tap('', ADD);
  const name = `Tenant ${number}`;
  await person.write('[name^="PEOPLE["][name$=".NAME"]', name);
  return `${before}${name} ${await photo('#textBoxButton_card')(person, '', number)}; `;
};

/** The sections of a stored record, in the same words. */
export async function wordsOf(people, colourAt) {
  let words = '';
  for (const { NAME, CARD } of JSON.parse(people)) words += `${NAME} ${CARD ? await colourAt(CARD) : ''}; `;
  return words;
}

const choice = (labels) => async (person, _name, number) => {
  const choices = Object.entries(labels);
  const [label, value] = choices[number % choices.length];
  await person.tap(label, 'form label');
  return value;
};

/** The map of a workflow's step. */
const MAP = '[id^=MM_]';

const isTelling = true;
const isNeeded = true;

/** All fields of the sample's forms that a person here fills in. Those that are telling hold nothing twice in a day. */
const FIELDS = {
  TITLE: { fill: text((number) => `Gate ${number}`), isNeeded, isTelling },
  BODY: { fill: text((number) => `Seen on the way, ${number}`), isNeeded, isTelling },
  IMAGE_BODY: {
    fill: photo('#textBoxButton_takeNotePhoto'),
    isNeeded,
    isTelling,
    selector: '#textBoxButton_takeNotePhoto',
  },
  NOTETYPE: { fill: choice({ Yes: 'DANGER', No: 'HAZARD' }), isNeeded, selector: '[name=danger]' },
  MET: { fill: text((number) => `Neighbour ${number}`), isNeeded, isTelling },
  REMARKS: { fill: text((number) => `Crack ${number}`), isTelling },
  YEAR_BUILT: { fill: text((number) => String(1900 + (number % 100))), isNeeded },
  HEATING: { fill: choice({ Gas: 'Gas', Wood: 'Wood' }), isNeeded, selector: '[name=heating]' },
  PHOTO: { fill: photo('#textBoxButton_photo'), isTelling, selector: '#textBoxButton_photo' },
  PEOPLE: { fill: someone, isTelling, selector: ADD },
  ROOF: { fill: choice({ Sound: 'Sound', Worn: 'Worn' }), isNeeded, selector: '[name=roof]' },
  GIVENNAME: { fill: text((number) => `Anna ${number}`), isNeeded, isTelling },
  SURNAME: { fill: text((number) => `Field ${number}`), isNeeded, isTelling },
  CELLNUMBER: { fill: text((number) => `555 ${number}`), isTelling },
};

const selectorOf = (name) => FIELDS[name].selector ?? `#${name}, [name=${name}]`;

/** Points that a shape needs. */
const LEAST = { Area: 3, Line: 2, Symbol: 1 };

/** A shape that is being drawn on the map, or changed there. The record says with which tool. */
export class Sketch {
  constructor(day, record) {
    const corners = record.values?.GEOMETRY ?? [];
    Object.assign(this, {
      day,
      record,
      middle: record.property.place,
      isNew: corners.length === 0,
      states: [corners],
    });
  }

  /** Another corner or, of a shape that is there already, one in another place. */
  async write() {
    const { day, middle, isNew, states } = this;
    const corners = states.at(-1);
    // The next one would meet the first, which ends the shape.
    if (isNew && corners.length === 6) return;
    const index = isNew ? corners.length : day.between(0, corners.length - 1);
    // Some sixty pixels from the middle, and far enough from the other corners for a finger.
    const angle = ((index + day.random() / 4) * Math.PI * 2) / 6;
    const reach = 0.0003 + day.random() * 0.0001;
    await day.person.lookAt(middle);
    const wanted = await day.person.pixelAt([
      middle[0] + reach * Math.cos(angle),
      middle[1] + reach * Math.sin(angle),
    ]);
    const pixel = { x: Math.round(wanted.x), y: Math.round(wanted.y) };
    if (isNew) await day.person.touchMap(pixel);
    if (!isNew) await day.person.drag(await day.person.pixelAt(corners[index]), pixel);
    states.push(corners.toSpliced(index, 1, await day.person.placeAt(pixel)));
    await day.person.pause(1200);
  }

  async end() {
    while (this.states.at(-1).length < LEAST[this.record.tool]) await this.write();
    await this.day.person.tap('Finish');
  }

  async forth() {
    const { day, record, states } = this;
    await this.end();
    day.book.enter(record, 'GEOMETRY', states.at(-1));
    day.book.save(record, { GEOMETRY: states.at(-1) });
    day.paper = null;
  }

  async back() {
    if (this.states.length === 1) return;
    await this.day.person.tap('Undo');
    this.states.pop();
  }

  async leave() {
    await this.day.person.tap('Cancel');
    await this.day.person.pause(700);
    await this.day.person.answer('Leave', 'Discard');
    this.day.paper = null;
  }

  hasEntries() {
    return this.states.length > 1;
  }

  describe() {
    return JSON.stringify(this.states.at(-1));
  }

  async isOpen() {
    return (await this.day.person.find('Cancel')) !== null;
  }
}

/** What is measured is forgotten once it has been read. */
export class Measurement extends Sketch {
  async forth() {
    await this.end();
    await this.day.person.tap('Done');
    this.day.paper = null;
  }
}

/** A form that is open before the person: a card with fields, or one step of a workflow. */
export class Form {
  /** What was entered, by its record. */
  entries = new Map();

  /**
   * `record` is what the form is about. `remark` is one that the workflow stores on its way, from the only step that asks for both title
   * and text.
   */
  constructor(day, record, remark) {
    Object.assign(this, { day, record, remark });
  }

  /** Names and values of the fields on the screen. */
  async fields() {
    const selectors = Object.keys(FIELDS).map((name) => [name, selectorOf(name)]);
    const shown = await this.day.person.page.evaluate((all) => {
      const isShown = (element) => element.checkVisibility({ visibilityProperty: true });
      return all.flatMap(([name, selector]) => {
        const fields = [...document.querySelectorAll(selector)].filter(isShown);
        const value = (fields.find(({ checked }) => checked) ?? fields[0])?.value;
        return fields.length > 0 ? [[name, value]] : [];
      });
    }, selectors);
    return new Map(shown);
  }

  recordOf = (fields) =>
    this.remark && fields.has('TITLE') && fields.has('BODY') ? this.remark : this.record;

  async fill(name, fields) {
    const { day } = this;
    const record = this.recordOf(fields);
    const before = this.entries.get(record)?.[name];
    const value = await FIELDS[name].fill(day.person, name, day.nextNumber(), before);
    if (FIELDS[name].isTelling) day.book.enter(record, name, value);
    this.entries.set(record, { ...this.entries.get(record), [name]: value });
  }

  async write() {
    const fields = await this.fields();
    if (fields.size > 0) await this.fill(this.day.pick([...fields.keys()]), fields);
    // What was typed is on the disk a second later.
    await this.day.person.pause(1200);
  }

  /** Fills in what is missing, and presses the button below. */
  async forth() {
    const { day, entries } = this;
    const { person } = day;
    const fields = await this.fields();
    const record = this.recordOf(fields);
    for (const name of fields.keys())
      if (FIELDS[name].isNeeded && !entries.get(record)?.[name] && !record.values?.[name])
        await this.fill(name, fields);
    const hasMap = fields.size === 0;
    if (hasMap) await person.tap('', MAP);
    const pressed = await person.tap(['Finish', 'Save', 'Next']);
    const isStored = pressed !== 'Next' || hasMap;
    if (isStored) day.book.save(record, { ...record.values, ...entries.get(record) });
    if (isStored && record !== this.remark) day.paper = null;
    // Whoever goes back past it and changes what comes before makes another one.
    else if (isStored) this.remark = day.book.begin(day.login, 'Notes');
    await person.until(
      async () => String([...(await this.fields()).keys()]) !== String([...fields.keys()]) || hasMap,
    );
    // What was entered on the way is on the disk a second later.
    if (day.paper) await person.pause(1200);
  }

  async back() {
    if (await this.day.person.find('Back')) await this.day.person.tap('Back');
    await this.day.person.pause(500);
  }

  /** The cross leads from a step on the way back to the workflow that it belongs to. */
  async leave() {
    const { day } = this;
    while ((await this.fields()).size > 0 || (await day.person.find('', MAP))) {
      await day.person.tap('Close');
      await day.person.pause(700);
      await day.person.answer('Leave');
    }
    day.paper = null;
  }

  hasEntries() {
    return this.entries.size > 0;
  }

  describe() {
    return JSON.stringify([...this.entries.values()]);
  }

  /** Whether it is before the person, be it that the app has opened it again, and with all that was entered. */
  async isOpen() {
    const fields = await this.fields();
    if (fields.size === 0) return this.hasEntries() && (await this.day.person.find('', MAP)) !== null;
    const entered = Object.entries(this.entries.get(this.recordOf(fields)) ?? {});
    const isKept = ([name, value]) =>
      !fields.has(name) || FIELDS[name].selector || fields.get(name) === value;
    return entered.every(isKept);
  }
}
