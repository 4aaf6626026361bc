/** Publishes the whole ground floor. */
import './registries/names.ts';
import './util/names.ts';
import './events/names.ts';
import './connection/names.ts';
import './undo/names.ts';
import './store/names.ts';
