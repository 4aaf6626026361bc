import { canUseDatabases } from '../platform/database/database.ts';

/**
 * What comes after the first screen begins to load as soon as that has come: the code that does the work, and the databases,
 * which take longest. Who needs them asks for them again.
 */
import('./rooms.ts').catch(() => {});
canUseDatabases();
