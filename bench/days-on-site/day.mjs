import { join } from 'node:path';
import { Book } from './book.mjs';
import { ACTIONS, TROUBLES } from './deeds.mjs';
import { colourOf, Form, wordsOf } from './papers.mjs';
import { Person } from './person.mjs';
import { Service } from './service.mjs';

/** Milliseconds after which all that waits has been sent: the app tries each minute. */
const LONGEST_WAIT = 150_000;

/** Numbers from 0 to below 1 that hang on nothing but these two. */
function randomFrom(seed, step) {
  let state = Math.imul(seed, 0x9e3779b1) ^ Math.imul(step + 1, 0x85ebca6b);
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

export class Day {
  login = 'ida';
  book = new Book();
  /** What is open before the person and not saved yet. */
  paper = null;
  /** What was open when the app ended: it has to be offered again. */
  left = [];
  trouble = 'all is well';
  faults = [];
  #number = 10;

  constructor(address, seed, folder, { former, often }) {
    Object.assign(this, { seed, folder, often: often && new RegExp(often) });
    const world = `day-${seed}-${Date.now()}`;
    this.service = new Service(address, world);
    this.person = new Person(address, world, folder, former);
  }

  between = (from, to) => Math.floor(from + this.random() * (to - from + 1));
  pick = (list) => list[this.between(0, list.length - 1)];
  nextNumber = () => ++this.#number;
  find = (layer) => this.book.saved(this.login, layer).filter(({ property }) => property);

  /** One of those that are possible now. */
  draw = (entries) =>
    this.pick(
      entries
        .filter((each) => each.isPossible(this))
        .flatMap((each) => Array(each.often * (this.often?.test(each.name) ? 10 : 1)).fill(each)),
    );

  async run(steps) {
    const { rows } = await this.service.rows(
      'Wrenford.Public.Property/Parcels',
      "SITE_CITY = 'Wrenford' and YEAR_BUILT > 0 and SITE_ADDR like '1% Street'",
    );
    this.properties = rows
      .slice(0, 40)
      .map((row) => ({ address: row.SITE_ADDR, place: [Number(row._X_COORD), Number(row._Y_COORD)] }));
    this.morning = await this.tables();
    await this.person.openApp();
    for (let step = 1; step <= steps && this.faults.length === 0; step++) {
      // What takes longer on one day than on the next changes nothing later on.
      this.random = randomFrom(this.seed, step);
      if (step === Math.ceil(steps / 2) && this.person.formerBuild)
        await this.try('update', () => this.update());
      await this.try(`${step}`, () => this.step(step));
    }
    this.random = randomFrom(this.seed, steps + 1);
    if (this.faults.length === 0) await this.try('evening', () => this.settle());
    await this.person.context.close().catch(() => {});
    return [...this.faults, ...this.person.faults];
  }

  /** All rows that the two can change, by login and layer. */
  async tables() {
    const tables = new Map();
    for (const login of ['ida', 'noor'])
      for (const layer of ['Notes', 'Contacts', 'Inspections', 'Drawings']) {
        const folder = layer === 'Drawings' ? `${login}.Drawings` : login;
        const { rows, read } = await this.service.rows(`Wrenford.${folder}/${layer}`);
        const colourAt = async (link) => colourOf(await read(link));
        for (const row of rows) {
          for (const field of ['IMAGE_BODY', 'PHOTO'])
            if (row[field]) row[field] = await colourAt(row[field]);
          if (row.PEOPLE) row.PEOPLE = await wordsOf(row.PEOPLE, colourAt);
        }
        tables.set(`${login} ${layer}`, rows);
      }
    return tables;
  }

  async try(name, act) {
    try {
      await act();
    } catch (error) {
      const picture = join(this.folder, `${name}.png`);
      await this.person.page.screenshot({ path: picture }).catch(() => {});
      this.faults.push(`${error.message.split('\n')[0]}, see ${picture}\n${error.stack}`);
    }
  }

  async step(step) {
    if (this.random() < 0.4) {
      await this.mend();
      const trouble = this.draw(TROUBLES);
      this.trouble = trouble.name;
      await trouble.run(this);
    }
    const action = this.draw(ACTIONS);
    console.log(`  ${step} ${action.name} (${this.trouble})`);
    await action.run(this);
  }

  async mend() {
    this.trouble = 'all is well';
    this.person.wantsSession = 'Yes';
    await this.service.control({ mend: true });
    await this.person.context.setOffline(false);
    await this.person.context.unroute(/\/service\//);
  }

  /** Closes what lies over a thing, as far as needed. */
  async uncover(name, selector) {
    const { person } = this;
    await person.until(async () => {
      if (await person.find(name, selector)) return true;
      // "Later" puts aside a shape that was refused.
      await person.tapIfThere(['Close', 'Close the menu', 'Later']);
      await person.answerNotices();
      return false;
    });
  }

  toMap() {
    return this.uncover('', '#search-bar-input');
  }

  async choose(nameInMenu) {
    await this.toMap();
    await this.person.tap('Menu');
    await this.person.tap(nameInMenu);
  }

  /** Waits until a form that was just asked for can be filled in. */
  async open(paper) {
    await this.person.until(async () => {
      await this.person.answerNotices();
      return paper.isOpen();
    });
    this.paper = paper;
  }

  async toProperty(property = this.pick(this.properties)) {
    await this.toMap();
    await this.person.write('#search-bar-input', property.address);
    await this.person.tap(`${property.address}, Wrenford`, '[role=option]');
    await this.person.until(() => this.person.sees(property.address, '.id-summary-name'));
    return property;
  }

  /** One that was there in the morning, from the top of the list. */
  pickContact() {
    const rows = this.morning.get(`${this.login} Contacts`);
    const { _QEL_ID, GIVENNAME, SURNAME, CELLNUMBER } = this.pick(
      rows.toSorted((a, b) => a.SURNAME.localeCompare(b.SURNAME)).slice(0, 8),
    );
    return this.book.know(this.login, 'Contacts', _QEL_ID, { GIVENNAME, SURNAME, CELLNUMBER });
  }

  async correctNote(note) {
    const found = await this.toNote(note);
    await this.person.tap('Change');
    await this.open(new Form(this, found));
  }

  async toNote(note = this.pick(this.find('Notes'))) {
    const { person } = this;
    const title = note.values.TITLE;
    await this.toProperty(note.property);
    await person.touchMap(await person.pixelAt(note.property.place));
    // Where several lie at one place, the app asks which one is meant.
    await person.until(async () => {
      if (await person.sees(title, '.id-summary-name')) return true;
      await person.answerNotices();
      await person.tapIfThere([title]);
      return false;
    });
    return note;
  }

  /** Drawings of these tools that have no other one near by, which a touch could mean as well. */
  findShapes(tools = ['Area', 'Line', 'Symbol', 'Box']) {
    const shapes = this.find('Drawings');
    const isNear = ({ property: { place } }, other) =>
      Math.hypot(place[0] - other.property.place[0], place[1] - other.property.place[1]) < 0.0015;
    return shapes.filter(
      (shape) =>
        tools.includes(shape.tool) && shapes.every((other) => other === shape || !isNear(shape, other)),
    );
  }

  async toShape(tools) {
    const shape = this.pick(this.findShapes(tools));
    await this.toProperty(shape.property);
    const corners = shape.tool === 'Line' ? shape.values.GEOMETRY.slice(0, 2) : shape.values.GEOMETRY;
    const middle = [0, 1].map(
      (axis) => corners.reduce((sum, corner) => sum + corner[axis], 0) / corners.length,
    );
    // The map still moves to the property that was just found.
    await this.person.pause(1500);
    await this.person.lookAt(middle);
    await this.person.touchMap(await this.person.pixelAt(middle));
    return shape;
  }

  async restart() {
    const { person, paper } = this;
    if (paper?.hasEntries()) this.left.push(paper);
    this.paper = null;
    this.book.turnPage();
    await person.killApp();
    await person.openApp();
  }

  /** The phone gets the new version of the app, over whatever the former one has left. */
  async update() {
    console.log('  The new version comes');
    this.person.formerBuild = undefined;
    await this.restart();
  }

  /** Opens the first of what the app offers to go on with, and finds out what that is. */
  async takeUp() {
    await this.uncover('Go on');
    await this.person.tap('Go on');
    await this.person.pause(1500);
    for (const paper of this.left) if (await paper.isOpen()) this.paper = paper;
    if (!this.paper) {
      const entered = this.left.map((paper) => paper.describe()).join(' or ');
      throw new Error(`What is open again is not what was entered: ${entered}`);
    }
    this.left.splice(this.left.indexOf(this.paper), 1);
  }

  async logOutAndIn(login) {
    await this.choose('Log out');
    await this.person.until(async () => {
      await this.person.answer('Leave', 'Log out');
      return this.person.isSignedOut();
    });
    this.left = [];
    this.book.turnPage();
    this.login = login;
    await this.person.signIn(login);
  }

  changeUser() {
    return this.logOutAndIn(this.login === 'ida' ? 'noor' : 'ida');
  }

  /** The row that the service has of a record, if it has it as the person knows it. */
  async findSent(record, field) {
    const { rows } = await this.service.rows(`Wrenford.${record.login}/${record.layer}`);
    const [name, value] = record.entered.findLast(
      ([each]) => record.values[each] !== undefined || each === '_QEL_ID',
    );
    return rows.find((row) => row[name] === value && (row[field] ?? '') === (record.values[field] ?? ''));
  }

  /** A field that doesn't tell records apart in lists. What the person is about to change is left alone. */
  async colleagueChanges() {
    const field = { Notes: 'BODY', Contacts: 'CELLNUMBER' };
    const records = Object.keys(field)
      .flatMap((layer) => this.book.saved(this.login, layer))
      .filter((record) => !this.book.isInSteps(record, field[record.layer]));
    if (records.length === 0) return;
    const record = this.pick(records);
    const name = field[record.layer];
    // The colleague has a line.
    const isOffline = ['no network', 'a dead line'].includes(this.trouble);
    if (isOffline) await this.service.control({ offline: false });
    const row = await this.findSent(record, name);
    if (isOffline) await this.service.control({ offline: true });
    if (!row) return;
    const value = `Colleague ${this.nextNumber()}`;
    const values = { _QEL_ID: row._QEL_ID, [name]: value };
    await this.service.control({ change: { resource: `Wrenford.${record.login}/${record.layer}`, values } });
    this.book.hear(record, name, value);
  }

  /** Another window over the first one, in which the person does something and closes it again. */
  async elsewhere(act) {
    const { person, paper } = this;
    const { page } = person;
    person.page = await person.openWindow();
    await person.isReady();
    this.paper = null;
    await act();
    while (this.paper) await this.paper.forth();
    await person.page.close();
    Object.assign(person, { page });
    this.paper = paper;
    // What the first window undoes is another matter.
    this.book.turnPage();
  }

  /** What the service has refused is listed in the menu, and goes out when the person says so. */
  async sendRefused() {
    const { person } = this;
    await this.toMap();
    await person.tap('Menu');
    if (!(await person.tapIfThere([''], '#unsavedEdits.is-urgent'))) return;
    await person.until(async () => {
      await person.tapIfThere(['Log in', 'Send again']);
      return person.sees('All your changes are sent.', '.unsaved-edits');
    });
  }

  /** The evening: the line is good, all that is open is finished, and all that was refused is sent again. */
  async settle() {
    await this.mend();
    for (const _ of [1, 2]) {
      while (this.paper) await this.paper.forth();
      while (this.left.length > 0) {
        await this.takeUp();
        while (this.paper) await this.paper.forth();
      }
      if (await this.person.find('Go on')) throw new Error('The app offers what is finished');
      await this.sendRefused();
      await this.changeUser();
    }
    let faults = [];
    for (const end = Date.now() + LONGEST_WAIT; Date.now() < end; await this.person.pause(2000)) {
      faults = this.book.faults(this.morning, await this.tables());
      if (faults.length === 0) break;
    }
    this.faults.push(...faults);
    await this.toMap();
    await this.person.touchMap({ x: 195, y: 300 });
    await this.person.until(() => this.person.sees('', '.id-summary-name'));
  }
}
