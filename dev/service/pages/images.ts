import { drawBaseMap } from '../drawing/base-map.ts';
import { frameOfTile } from '../drawing/frame.ts';
import { Failure } from '../failure.ts';
import type { Answer, Page } from '../request.ts';
import { sampleCounty } from '../worlds.ts';

const image = (text: string, headers?: Record<string, string>): Answer => ({
  type: 'image/svg+xml; charset=utf-8',
  body: text,
  headers,
});

/** basemap/{road, aerial or labels}/{zoom}/{column}/{row}.svg */
export const baseMapTile: Page = ({ page }) => {
  const match = /^basemap\/(road|aerial|labels)\/(\d+)\/(\d+)\/(\d+)(?:\.svg)?$/.exec(page);
  if (!match) throw new Failure(`There is no base map at "${page}"`);
  const [zoom, column, row] = match.slice(2).map(Number);
  const frame = frameOfTile(zoom, column, row);
  return image(drawBaseMap(sampleCounty(), match[1] as 'road', frame), { 'Cache-Control': 'max-age=600' });
};
