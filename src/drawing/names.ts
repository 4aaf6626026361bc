/** Publishes the whole drawing room. */
import './editing/names.ts';
import './tools/names.ts';
import './symbolizers/names.ts';
import './surface/names.ts';
import './pins/names.ts';
import './shapes/names.ts';
import './measurement/names.ts';
