import { PUBLIC_TABLES } from './public-tables.ts';
import type { SeededResource } from './resource.ts';
import { USER_TABLES } from './user-tables.ts';

/** All resources of the sample county. */
export const SEEDED_RESOURCES: SeededResource[] = [...PUBLIC_TABLES, ...USER_TABLES];
