/*
 * Checks the texts that a user enters for a task and brings them into their stored form.
 * `textFields` checks only the types, and `validateTaskTextFields` then trims each given text and
 * applies the limits. Fields that weren't given are missing from the result, so an update can
 * leave them as they are.
 */
import { z } from 'zod';
import { optional } from '../request-fields';
import { CloudError } from '../service-module';
import type { TaskTexts } from './task-store';

const LONGEST_TITLE = 200;
const LONGEST_DESCRIPTION = 20_000;
const MOST_CRITERIA = 50;

export const textFields = z.object({
  title: z.string().optional(),
  description: optional(z.string()).optional(),
  acceptance_criteria: z.array(z.string()).optional(),
});

const refuse = (message: string) => new CloudError(422, 'invalid_task', message);

function readTitle(text: string): string {
  // A title must be a single line.
  const title = text.trim().replace(/\s+/g, ' ');
  if (!title) throw refuse('A task needs a title.');
  if (title.length <= LONGEST_TITLE) return title;
  throw refuse(`This title is too long. The maximum is ${LONGEST_TITLE} characters.`);
}

/**
 * Text that is empty after trimming becomes null, so "  " removes the description. The length is
 * measured after trimming.
 */
function readDescription(text: string | null): string | null {
  const description = text?.trim() || null;
  if ((description?.length ?? 0) <= LONGEST_DESCRIPTION) return description;
  throw refuse(`This description is too long. The maximum is ${LONGEST_DESCRIPTION} characters.`);
}

/**
 * Blank entries are dropped before counting, so 50 criteria and some empty lines are accepted.
 * Each criterion has the same limit as a title.
 */
function readCriteria(texts: string[]): string {
  const criteria = texts.map((text) => text.trim()).filter(Boolean);
  const isShort = criteria.every((text) => text.length <= LONGEST_TITLE);
  if (criteria.length <= MOST_CRITERIA && isShort) return JSON.stringify(criteria);
  throw refuse(
    `A task can have at most ${MOST_CRITERIA} acceptance criteria with up to ${LONGEST_TITLE} characters each.`,
  );
}

/**
 * Validates the texts of a task, and converts them to the form in which they are stored. Throws an error that explains
 * to the user what is wrong.
 */
export function validateTaskTextFields(input: z.output<typeof textFields>): Partial<TaskTexts> {
  // Only undefined means "not given". A null description clears the old one, and an empty list of
  // criteria is stored as "[]".
  const { title, description, acceptance_criteria } = input;
  return {
    ...(title !== undefined && { title: readTitle(title) }),
    ...(description !== undefined && { description: readDescription(description) }),
    ...(acceptance_criteria && { acceptance_criteria: readCriteria(acceptance_criteria) }),
  };
}
