/** Publishes the whole map. */
import './object/names.ts';
import './facade/names.ts';
import './pointer/names.ts';
