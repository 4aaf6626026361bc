/** Publishes the whole offline room. */
import './tables/names.ts';
import './pipeline/names.ts';
