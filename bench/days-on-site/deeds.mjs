/*
 * Holds the two weighted tables from which a day draws what the person does and what goes wrong.
 * The day keeps the entries whose condition holds, repeats each by its weight, picks one and runs
 * it with itself as the argument. Deeds work the page through day.person and write into day.book
 * only what the person was told. A deed that opens a form leaves it as day.paper, and later deeds
 * fill it in, move it on or leave it. Troubles act on the service or the browser and last until
 * the day mends them.
 */
import { Form, Measurement, Sketch } from './papers.mjs';

/**
 * Both tables have entries with this condition, so a draw has something to pick from in any state.
 */
const always = () => true;
const isIdle = (day) => !day.paper;
const isBusy = (day) => !isIdle(day);
/**
 * Leaving one login for another needs an answering service, so both deeds that log out ask for
 * this.
 */
const isCalm = (day) => isIdle(day) && isWell(day);
/** Only her map shows all that she has entered, and only she has contacts in the morning. */
const isIda = (day) => isIdle(day) && day.login === 'ida';
/**
 * Counts only saved records with a property, because the way back to a note or shape leads through
 * its property.
 */
const hasSaved = (layer) => (day) => isIda(day) && day.find(layer).length > 0;
/** Boxes have other handles. */
const WITH_POINTS = ['Area', 'Line', 'Symbol'];
/**
 * Without tools, findShapes falls back to its own list, which has boxes too. So a box can be
 * deleted but not changed.
 */
const hasShape = (tools) => (day) => isIda(day) && day.findShapes(tools).length > 0;
/**
 * The book forgets its steps when a page ends, so this turns false after a restart or a logout
 * until something is saved again.
 */
const canUndo = (day) => isIdle(day) && day.book.canUndo;
const canRedo = (day) => isIdle(day) && day.book.canRedo;
const hasLeft = (day) => isIdle(day) && day.left.length > 0;
/** Of several, only whoever goes on with one finds out which it was. */
const hasOneLeft = (day) => isIdle(day) && day.left.length === 1;
/** Another window doesn't start without the service. */
const isWell = (day) => day.trouble === 'all is well';
/**
 * Holds only for a saved note that is open again. A new one has no values in the book yet, so find
 * doesn't give it.
 */
const isCorrecting = (day) => isBusy(day) && isWell(day) && day.find('Notes').includes(day.paper.record);

/** Opens a new form by a button of a property's card. */
const onProperty =
  (layer, ...buttons) =>
  async (day) => {
    // The first argument is the layer, the others are buttons tapped in turn. The property stays
    // on the record, so that later deeds can find it.
    const property = await day.toProperty();
    for (const button of buttons) await day.person.tap(button);
    await day.open(new Form(day, day.book.begin(day.login, layer, { property })));
  };

const writeNote = onProperty('Notes', 'Notes', 'Write a note');

/** Opens a tool for the place of a property. */
const withTool =
  (menu, Paper, ...tools) =>
  async (day) => {
    const property = await day.toProperty();
    // A tool named twice comes twice as often: of 'Area', 'Area', 'Line', two draws in three give
    // an area.
    const tool = day.pick(tools);
    await day.choose(menu);
    await day.person.tap(tool);
    // A measurement is never saved, so it gets a plain object and the book doesn't hear of it.
    const isKept = Paper === Sketch;
    const record = isKept ? day.book.begin(day.login, 'Drawings', { property, tool }) : { property, tool };
    await day.open(new Paper(day, record));
  };

/** Draws what is done with its last tap. Gives the places of the taps. */
const drawAtOnce = (tool, taps, cornersOf) => async (day) => {
  const { person } = day;
  const property = await day.toProperty();
  await day.choose('Draw');
  await person.tap(tool);
  // Cancel shows that the tool is ready for taps. Once it is gone, further down, the drawing is
  // finished.
  await person.until(async () => {
    await person.answerNotices();
    return person.find('Cancel');
  });
  await person.lookAt(property.place);
  const { x, y } = await person.pixelAt(property.place);
  const places = [];
  for (let count = 0; count < taps; count++) {
    // The first tap goes to the upper left of the property and a second to the lower right, 30 to
    // 60 pixels on each axis. Around (195, 350) that may be (155, 300) and (225, 410). The corners
    // of a box rely on this order.
    const side = count === 0 ? -1 : 1;
    const pixel = {
      x: Math.round(x + side * day.between(30, 60)),
      y: Math.round(y + side * day.between(30, 60)),
    };
    await person.touchMap(pixel);
    places.push(await person.placeAt(pixel));
  }
  await person.until(async () => !(await person.find('Cancel')));
  const record = day.book.begin(day.login, 'Drawings', { property, tool });
  const corners = cornersOf(places);
  // The evening finds a row by what was entered, not by what was saved, so the corners have to go
  // in here as well.
  day.book.enter(record, 'GEOMETRY', corners);
  day.book.save(record, { GEOMETRY: corners });
};

/** A deed or a trouble: how often it comes, in words, when it is possible, and how it goes. */
const entry = (often, name, isPossible, run) => ({ often, name, isPossible, run });

/** What the person can do. */
export const ACTIONS = [
  entry(3, 'writes a note', isIdle, writeNote),
  entry(2, 'takes a photo', isIdle, onProperty('Notes', 'Photo')),
  entry(2, 'inspects a property', isIdle, onProperty('Inspections', 'Inspect')),
  entry(1, 'reports a hazard', isIdle, async (day) => {
    await day.choose('Report a hazard');
    await day.open(new Form(day, day.book.begin(day.login, 'Notes')));
  }),
  entry(1, 'walks a round', isIdle, async (day) => {
    await day.choose('Walk a round');
    await day.open(new Form(day, day.book.begin(day.login, 'Notes'), day.book.begin(day.login, 'Notes')));
  }),
  entry(3, 'corrects a note', hasSaved('Notes'), (day) => day.correctNote()),
  entry(2, 'deletes a note', hasSaved('Notes'), async (day) => {
    const note = await day.toNote();
    await day.person.tap('Delete');
    await day.person.hears('Deleted');
    // Null marks the note as deleted. What was entered stays, so the evening still notices if the
    // row is there. This comes after the message, since the book follows what the person was told.
    day.book.save(note, null);
  }),
  entry(1, 'adds a contact', isIdle, async (day) => {
    await day.choose('My contacts');
    await day.person.tap('New contact');
    await day.open(new Form(day, day.book.begin(day.login, 'Contacts')));
  }),
  entry(2, 'corrects a contact', isIda, async (day) => {
    // The contact is drawn from the morning's rows, but its name is read from the book, which
    // knows of corrections made since.
    const contact = day.pickContact();
    await day.choose('My contacts');
    await day.person.tap(`${contact.values.GIVENNAME} ${contact.values.SURNAME}`, '.id-summary-name');
    await day.person.tap('Change');
    await day.open(new Form(day, contact));
  }),
  entry(3, 'draws', isIda, withTool('Draw', Sketch, 'Area', 'Area', 'Line')),
  entry(1, 'measures', isIda, withTool('Measure', Measurement, 'Area', 'Line')),
  entry(
    1,
    'places a symbol',
    isIda,
    drawAtOnce('Symbol', 1, (places) => places),
  ),
  entry(
    1,
    'draws a box',
    isIda,
    drawAtOnce('Box', 2, ([[left, top], [right, bottom]]) => [
      [left, top],
      [right, top],
      [right, bottom],
      [left, bottom],
    ]),
  ),
  entry(3, 'changes a shape', hasShape(WITH_POINTS), async (day) => {
    const shape = await day.toShape(WITH_POINTS);
    await day.person.tap('Change');
    await day.open(new Sketch(day, shape));
  }),
  entry(1, 'deletes a shape', hasShape(), async (day) => {
    const shape = await day.toShape();
    await day.person.tap('Delete');
    await day.person.hears('Deleted');
    day.book.save(shape, null);
  }),
  entry(2, 'undoes the last change', canUndo, async (day) => {
    await day.choose('Undo');
    await day.person.hears('Undone');
    day.book.undo();
  }),
  entry(2, 'redoes it', canRedo, async (day) => {
    await day.choose('Redo');
    await day.person.hears('Done again');
    day.book.redo();
  }),
  entry(1, 'looks at lists and layers', isIdle, async (day) => {
    await day.choose('My sites');
    await day.choose('My inspections');
    await day.choose('My notes');
    // The note begun last among the saved ones, or undefined if there is none, in which case the
    // list is only opened.
    const note = day.book.saved(day.login, 'Notes').at(-1);
    if (note) await day.person.until(() => day.person.sees(note.values.TITLE, '.id-summary-name'));
    await day.choose('Layers');
  }),
  entry(5, 'goes on with what the app offers', hasLeft, (day) => day.takeUp()),
  entry(2, 'discards what the app offers', hasOneLeft, async (day) => {
    await day.uncover('Discard');
    await day.person.tap('Discard');
    await day.person.tap('Discard', '[role=alertdialog] button');
    // Takes out the right paper only because the condition allows no more than one.
    day.left.pop();
  }),
  entry(4, 'corrects it in a second window too', isCorrecting, (day) => {
    // Read before the second window opens, since elsewhere sets day.paper to null. Inside,
    // day.paper is the second window's form; elsewhere finishes it and then puts the first one
    // back.
    const { record } = day.paper;
    return day.elsewhere(async () => {
      await day.correctNote(record);
      await day.paper.write();
    });
  }),
  entry(1, 'writes a note in a second window', isWell, (day) => day.elsewhere(() => writeNote(day))),
  entry(3, 'does nothing while a colleague changes a record', always, (day) => day.colleagueChanges()),
  entry(8, 'writes', isBusy, (day) => day.paper.write()),
  entry(6, 'goes a step on', isBusy, (day) => day.paper.forth()),
  entry(2, 'goes a step back', isBusy, (day) => day.paper.back()),
  entry(1, 'leaves it', isBusy, (day) => day.paper.leave()),
  entry(1, 'turns the phone', always, async ({ person: { page } }) => {
    // The phone stays turned until this deed is drawn again.
    const { width, height } = page.viewportSize();
    await page.setViewportSize({ width: height, height: width });
  }),
  entry(2, 'loses the app', always, async (day) => {
    // One time in three the app ends three times in a row. The first end puts an open paper with
    // entries into day.left, and the others find none open.
    for (let times = day.pick([1, 1, 3]); times > 0; times--) await day.restart();
  }),
  entry(1, 'publishes the changes', isIdle, (day) => day.choose('Publish my changes')),
  entry(1, 'hands the phone over', isCalm, (day) => day.changeUser()),
  entry(1, 'logs out and in again', isCalm, (day) => day.logOutAndIn(day.login)),
];

/** What can trouble the person. Each lasts for some steps. */
export const TROUBLES = [
  entry(8, 'all is well', always, () => {}),
  entry(3, 'no network', always, async ({ service, person }) => {
    // Here the browser knows that it is offline as well. With a dead line only the service is
    // gone, and the browser still believes in its connection.
    await service.control({ offline: true });
    await person.context.setOffline(true);
  }),
  entry(2, 'a dead line', always, ({ service }) => service.control({ offline: true })),
  entry(3, 'slow answers', always, ({ service, between }) => service.control({ delay: between(1000, 3000) })),
  entry(2, 'requests are cut', always, ({ service, between }) =>
    service.control({ fail: { page: 'transaction', cut: 'before', times: between(1, 3) } }),
  ),
  entry(3, 'answers are cut', always, ({ service, between }) =>
    service.control({ fail: { page: 'transaction', cut: 'after', times: between(1, 3) } }),
  ),
  entry(2, 'edits are refused', always, ({ service, between }) =>
    service.control({ refuse: { times: between(1, 6) } }),
  ),
  entry(2, 'the session has ended', always, ({ service, person, pick }) => {
    // Chosen before the session ends, so that the answer is settled by the time the app can ask.
    // Mending sets it back to 'Yes'.
    person.wantsSession = pick(['Yes', 'No']);
    return service.control({ expire: true });
  }),
  entry(2, 'a gateway answers', always, ({ person }) =>
    person.context.route(/\/service\//, (route) =>
      route.fulfill({ contentType: 'text/html', body: '<h1>Guests of the hotel, please sign in</h1>' }),
    ),
  ),
];
