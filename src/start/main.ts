import { startApp } from './entry.ts';

// A module runs when the page's document is ready.
startApp();
