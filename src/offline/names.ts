/** Publishes the whole offline room. */
import { publishAll } from '../foundation/names/names.ts';
import { MapCompLoader } from './map-composition-loader.ts';
import './styles/names.ts';

publishAll('Qel.Toolkit', { MapCompLoader });
