/*
 * Wraps the HTTP calls for personas, pairing each with the message for its failure. Creating,
 * updating, cloning and toggling return the resulting persona, so that a caller can store it
 * without loading the list again.
 */
import { apiPath, errorWithStatus, read, send } from '../services/cloud/request';
import { jsonRequest } from '../services/session/api-fetch';

/** The editable properties of a persona that reviews documents. */
export interface PersonaForm {
  name: string;
  perspective: string;
  focus_areas: string[];
  signal_keywords: string[];
  review_criteria: string[];
  owns: string[];
  does_not_own: string[];
  expertise_description: string;
  review_methodology: string;
  example_feedback?: { issue: string; suggestion: string }[];
}

/**
 * Required makes example_feedback mandatory here, so code that shows a persona can read its length
 * without a check, although a form may omit it.
 */
export interface ReviewerPersona extends Required<PersonaForm> {
  id: string;
  source: 'builtin' | 'custom' | 'cloned';
  enabled: boolean;
  is_mutable: boolean;
  cloned_from: string;
}

const PERSONAS = '/api/personas';
const pathOf = (id: string) => apiPath`/api/personas/${id}`;

export const personasClient = {
  listPersonas: () => read<ReviewerPersona[]>(PERSONAS, errorWithStatus('Failed to list personas')),

  createPersona: (form: PersonaForm) =>
    read<ReviewerPersona>(
      PERSONAS,
      errorWithStatus('Failed to create persona'),
      jsonRequest('POST', form),
    ),

  // Sends the whole form, not just the changed properties.
  updatePersona: (id: string, form: PersonaForm) =>
    read<ReviewerPersona>(
      pathOf(id),
      errorWithStatus('Failed to update persona'),
      jsonRequest('PUT', form),
    ),

  deletePersona: (id: string) =>
    send(pathOf(id), { method: 'DELETE' }, errorWithStatus('Failed to delete persona')),

  clonePersona: (id: string) =>
    read<ReviewerPersona>(
      `${pathOf(id)}/clone`,
      errorWithStatus('Failed to clone persona'),
      jsonRequest('POST', {}),
    ),

  // Sends no target value, so the caller learns the new enabled state from the returned persona.
  togglePersona: (id: string) =>
    read<ReviewerPersona>(`${pathOf(id)}/toggle`, errorWithStatus('Failed to toggle persona'), {
      method: 'PATCH',
    }),
};
