/** Shows the measurements of some shapes of the sample county, as the drawing tools will draw them. */
import { DrawingLayer } from '../../src/drawing/layers/drawing-layer.ts';
import { BasicSymbolizer } from '../../src/drawing/symbolizers/basic-symbolizer.ts';
import type { MeasurementSymbolizer } from '../../src/drawing/symbolizers/measurement-symbolizer.ts';
import '../../src/drawing/names.ts';
import '../../src/edits/names.ts';
import { Connection } from '../../src/foundation/connection/remote-connection.ts';
import { Connections } from '../../src/foundation/registries/connections.ts';
import { Bounds } from '../../src/geometry/bounds.ts';
import { Circle } from '../../src/geometry/circle.ts';
import { Point } from '../../src/geometry/point.ts';
import { readWkt } from '../../src/geometry/texts/wkt.ts';
import type { Geometry } from '../../src/geometry/types.ts';
import { addCallback } from '../../src/map/facade/callbacks.ts';
import { getMap, setBounds } from '../../src/map/facade/view.ts';
import { loadMapControl } from '../../src/platform/map-control/map-control.ts';
import { Record } from '../../src/records/record.ts';
import { ResourceReference } from '../../src/resources/resource-reference.ts';
import '../../src/styles/names.ts';

const PARCELS = 'Wrenford.Public.Property/Parcels';
const STREETS = 'Wrenford.Public.Base/Streets';
/**
 * Longitude is x and latitude is y, in degrees, as for all the shapes below.
 */
const CENTRE = { x: -98.1212, y: 38.42015 };

const connection = new Connection(`${location.origin}/service/InitSession.aspx`);
Connections.MX = connection;

const ask = (page: string, params: object): Promise<any> =>
  new Promise((resolve, reject) => connection.getJson(page, params, resolve, reject));

/**
 * The connection takes its start value from the first answer's message, so this has to be finished
 * before shapeOf asks for anything.
 */
async function openSession(): Promise<void> {
  const answer = await (await fetch('/service/admin/getsik.aspx')).json();
  await new Promise<void>((resolve, reject) =>
    connection.init(answer.Response.Success.message, resolve, {}, reject),
  );
}

/**
 * Row is read as one object, not as a list, in line with the limit of one record. The query has to
 * match something: without a row the property access throws and the page never becomes ready.
 */
async function shapeOf(datasource: string, query: string): Promise<Geometry> {
  const answer = await ask('GetQuery.aspx', { datasource, query, fields: 'GEOMETRY', maxRecords: 1 });
  return readWkt(answer.Response.Results.Data.Row.GEOMETRY)!;
}

/**
 * Neither of the two needs the other, so they load together. The map needs the control, and the
 * shapes need the session.
 */
const [, control] = await Promise.all([openSession(), loadMapControl()]);
const map = getMap(document.querySelector<HTMLElement>('#map')!, { center: CENTRE, zoomLevel: 19 });
map.setView({ mapTypeId: control.MapTypeId.aerial });
const layer = new DrawingLayer(map);

/**
 * At this latitude a degree of longitude is about 111,320 × cos 38.42° ≈ 87,200 metres, so
 * east(30) adds about 0.00034 to x. The divisor holds only near CENTRE.
 */
const east = (metres: number) => new Point(CENTRE.x + metres / 87_200, CENTRE.y);
const box = new Bounds();
box.setBounds(CENTRE.x - 0.0003, CENTRE.y - 0.00015, CENTRE.x + 0.0003, CENTRE.y + 0.00015);
/**
 * The keys serve as the option texts and as the lookup from the chosen value; draw() also compares
 * with 'Turned box', so renaming that one means changing both places.
 */
const shapes: { [name: string]: Geometry } = {
  Parcel: await shapeOf(PARCELS, "APN = '11-118-08'"),
  Green: await shapeOf(PARCELS, "LAND_USE = 'Park'"),
  Street: await shapeOf(STREETS, "NAME = 'Harrow Street'"),
  Circle: new Circle([east(0), east(30)]),
  'Turned box': box,
};

const form = document.querySelector('form')!;
const choices = form.elements as HTMLFormControlsCollection & { [name: string]: HTMLSelectElement };
for (const name of Object.keys(shapes)) choices.shape.add(new Option(name));

const reference = new ResourceReference(PARCELS, 'MX');
reference.attr('style', 'PUBLIC_FOLDER/Styles/Measurement_US.sld.xml');
const record = new Record('_QEL_ID', PARCELS);
record.val('_QEL_ID', '1');
const outline = new BasicSymbolizer({ SIZE: 3, STROKE_COLOR: '#ffb000', FILL_COLOR: '#40ffb000' });
/**
 * Kept from one draw to the next so that the following one can clear what this one drew; undefined
 * until the first allocation.
 */
let measures: MeasurementSymbolizer | undefined;

function draw(): void {
  // Both are cleared while the record still has the geometry they were drawn with.
  for (const symbolizer of [outline, measures]) symbolizer?.clearDraw(layer, record);
  const { shape, style, units } = choices;
  const angle = shape.value === 'Turned box' ? 30 : 0;
  record.val('GEOMETRY', shapes[shape.value]);
  outline.setProperty('ANGLE', angle);
  outline.draw(layer, record);
  reference.allocateSymbolizer(record, null, (allocated: MeasurementSymbolizer) => {
    measures = allocated.getClone() as MeasurementSymbolizer;
    // Entries pair up by position: 1 goes with m and 1000 with km, 1 with m² and 10000 with ha.
    const metric = {
      lengthUnitSteps: '1,1000',
      lengthUnitCutoffs: '1000',
      lengthUnitLabels: 'm,km',
      areaUnitSteps: '1,10000',
      areaUnitCutoffs: '10000',
      areaUnitLabels: 'm²,ha',
    };
    // Later sources win. Without meters the empty object leaves the style's own steps and labels
    // alone. ANGLE equals the outline's, so both turn alike.
    Object.assign(measures.renderingProperty, units.value === 'meters' ? metric : {}, {
      ANGLE: angle,
      units: units.value,
      measurementStyle: style.value,
    });
    measures.draw(layer, record);
  });
}

function show(): void {
  setBounds(map, shapes[choices.shape.value].getBounds());
  draw();
}

form.addEventListener('input', show);
addCallback(map, 'viewchangeend', draw);
show();
// Set after the first show(); if the session, the control or a shape fails to load, it stays
// unset.
document.documentElement.dataset.ready = 'true';
