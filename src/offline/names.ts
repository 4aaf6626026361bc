/** Publishes the whole offline room. */
import './tables/names.ts';
import './device-edits/names.ts';
import './kept-files/names.ts';
import './pipeline/names.ts';
import './query/names.ts';
import './connection/names.ts';
import './replication/names.ts';
