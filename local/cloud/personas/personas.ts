/*
 * Serves the HTTP routes for listing, creating, changing, deleting, cloning and toggling reviewer
 * personas. Each request takes the user from the caller and looks personas up in one combined
 * list, the shared built-in ones followed by the user's own database rows. Whether a persona is
 * enabled isn't part of it: a row in disabled_personas switches it off for one account, which also
 * works for built-in ones. Changing and deleting go through findOwn first, because the statements
 * behind them match by persona id alone.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { readBody } from '../request-body';
import { type CloudContext, CloudError, type CloudServiceModule } from '../service-module';
import { createPreparedStatementFactory } from '../statements';
import { BUILT_IN_PERSONAS, type PersonaForm } from './built-in-personas';

const line = z.string().max(1000);
/**
 * A missing list becomes an empty one, so stored forms contain every list.
 */
const lines = z.array(line).max(200).default([]);
const longText = z.string().max(20_000).default('');
/**
 * Unknown keys are dropped by z.object, so a submitted id or source never reaches the stored form.
 */
const form: z.ZodType<PersonaForm> = z.object({
  name: line.min(1),
  perspective: line.min(1),
  focus_areas: lines,
  signal_keywords: lines,
  review_criteria: lines,
  owns: lines,
  does_not_own: lines,
  expertise_description: longText,
  review_methodology: longText,
  example_feedback: z
    .array(z.object({ issue: z.string().max(5000), suggestion: z.string().max(5000) }))
    .max(100)
    .default([]),
});

interface Persona {
  id: string;
  source: 'builtin' | 'custom' | 'cloned';
  /**
   * Holds the name of the original, not its id, so it still reads well after the original is
   * renamed or deleted.
   */
  cloned_from: string | null;
  form: PersonaForm;
}

/**
 * The form is stored as JSON text. Only personasOf turns it back into an object.
 */
interface PersonaRow extends Omit<Persona, 'form'> {
  form: string;
}

/**
 * These ids are derived anew at each start and have no rows in the personas table.
 */
const BUILT_IN: Persona[] = Object.entries(BUILT_IN_PERSONAS).map(([name, persona]) => ({
  id: `builtin_${name}`,
  source: 'builtin',
  cloned_from: null,
  form: persona,
}));

/** Manages the reviewers of product requirement documents: the built-in ones, and each user's own. */
export function createReviewerPersonaModule({ database }: CloudContext): CloudServiceModule {
  const { all, run } = createPreparedStatementFactory(database);
  const ownPersonas = all<PersonaRow>(
    'SELECT id, source, cloned_from, form FROM personas WHERE account_id = ? ORDER BY rowid',
  );
  const insert = run(
    'INSERT INTO personas (id, account_id, source, cloned_from, form) VALUES (?, ?, ?, ?, ?)',
  );
  // Has no condition on the account. Callers must have obtained the id from findOwn.
  const update = run('UPDATE personas SET form = ? WHERE id = ?');
  const remove = run('DELETE FROM personas WHERE id = ?');
  const disabled = all<{ persona_id: string }>(
    'SELECT persona_id FROM disabled_personas WHERE account_id = ?',
  );
  // Disabling twice leaves one row instead of failing.
  const disable = run(
    'INSERT INTO disabled_personas (account_id, persona_id) VALUES (?, ?) ON CONFLICT DO NOTHING',
  );
  const enable = run('DELETE FROM disabled_personas WHERE account_id = ? AND persona_id = ?');

  const personasOf = (accountId: string): Persona[] => [
    ...BUILT_IN,
    ...ownPersonas(accountId).map((row) => ({ ...row, form: JSON.parse(row.form) })),
  ];
  // Queries the database on each call, so a set fetched before a toggle is out of date after it.
  const disabledFor = (accountId: string) =>
    new Set(disabled(accountId).map((row) => row.persona_id));

  // Builds the persona as clients receive it. The form is spread first, so that the fields after
  // it win. Callers with many personas pass the disabled set: a list of ten then takes one query
  // for it instead of ten.
  function record(accountId: string, persona: Persona, off = disabledFor(accountId)) {
    return {
      ...persona.form,
      id: persona.id,
      source: persona.source,
      enabled: !off.has(persona.id),
      is_mutable: persona.source !== 'builtin',
      cloned_from: persona.cloned_from ?? '',
    };
  }

  function find(accountId: string, id: string): Persona {
    // Searches only what this account can see, so another user's persona gives the same 404 as a
    // deleted one.
    const persona = personasOf(accountId).find((candidate) => candidate.id === id);
    if (!persona) throw new CloudError(404, 'persona_not_found', 'This persona no longer exists.');
    return persona;
  }

  // Guards changes and deletions: an unknown id gives 404, a built-in one 403.
  function findOwn(accountId: string, id: string): Persona {
    const persona = find(accountId, id);
    if (persona.source === 'builtin') {
      throw new CloudError(403, 'persona_built_in', 'Built-in personas cannot be changed.');
    }
    return persona;
  }

  function add(accountId: string, persona: Omit<Persona, 'id'>) {
    const id = `persona_${randomUUID()}`;
    const { source, cloned_from } = persona;
    insert(id, accountId, source, cloned_from, JSON.stringify(persona.form));
    return record(accountId, { ...persona, id });
  }

  return {
    name: 'personas',
    routes(app) {
      app.get('/api/personas', (c) => {
        const { userId } = c.get('caller');
        const off = disabledFor(userId);
        const personaRecords = personasOf(userId).map((persona) => record(userId, persona, off));
        const enabledOnly = c.req.query('enabled_only') === 'true';
        return c.json(
          enabledOnly ? personaRecords.filter(({ enabled }) => enabled) : personaRecords,
        );
      });
      app.post('/api/personas', (c) => {
        const created = { source: 'custom' as const, cloned_from: null };
        return c.json(add(c.get('caller').userId, { ...created, form: readBody(c, form) }));
      });
      app.get('/api/personas/:id', (c) => {
        const { userId } = c.get('caller');
        return c.json(record(userId, find(userId, c.req.param('id'))));
      });
      app.put('/api/personas/:id', (c) => {
        const { userId } = c.get('caller');
        const persona = findOwn(userId, c.req.param('id'));
        // Read after findOwn, so a missing or built-in persona is reported before a malformed
        // form. The new form replaces the old one as a whole, and omitted lists become empty.
        const changed = readBody(c, form);
        update(JSON.stringify(changed), persona.id);
        return c.json(record(userId, { ...persona, form: changed }));
      });
      app.delete('/api/personas/:id', (c) => {
        const { userId } = c.get('caller');
        const { id } = findOwn(userId, c.req.param('id'));
        remove(id);
        // Deletes the mark that the persona was disabled, which would otherwise outlive it.
        enable(userId, id);
        return c.body(null, 204);
      });
      app.post('/api/personas/:id/clone', (c) => {
        const { userId } = c.get('caller');
        const original = find(userId, c.req.param('id'));
        // A copy of "Software engineer" is called "Software engineer (copy)". It gets a new id and
        // therefore starts enabled, even if the original is disabled.
        const name = `${original.form.name} (copy)`;
        return c.json(
          add(userId, {
            source: 'cloned',
            cloned_from: original.form.name,
            form: { ...original.form, name },
          }),
        );
      });
      app.patch('/api/personas/:id/toggle', (c) => {
        const { userId } = c.get('caller');
        const persona = find(userId, c.req.param('id'));
        if (disabledFor(userId).has(persona.id)) enable(userId, persona.id);
        else disable(userId, persona.id);
        // Leaves out the disabled set, so that record queries it again and reports the state after
        // the change.
        return c.json(record(userId, persona));
      });
    },
  };
}
