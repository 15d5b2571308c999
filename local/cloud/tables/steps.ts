import { FIRST_TABLES } from './first-tables';

/**
 * How the tables became what they are. To change them, add your SQL at the end: every database takes the
 * steps that it has not had, each in one transaction. Never edit a step that others may have run.
 */
export const STEPS: string[] = [FIRST_TABLES];
