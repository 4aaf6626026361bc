/** Publishes the whole map. */
import './object/names.ts';
import './facade/names.ts';
import './pointer/names.ts';
import './small-map/names.ts';
import './position/names.ts';
