/** Publishes the whole offline room. */
import './pipeline/names.ts';
