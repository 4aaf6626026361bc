/** Publishes the whole map. */
import './object/names.ts';
import './facade/names.ts';
import './pointer/names.ts';
import './layers/names.ts';
import './composition/names.ts';
import './small-map/names.ts';
import './selection/names.ts';
