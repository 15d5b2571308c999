/*
 * Keeps the preferences of each account as one JSON text and lays them over the defaults when it
 * answers. A PUT merges the validated changes into the saved preferences, writes the result as a
 * whole, and then gives the same answer as a GET. The list of enabled models is computed from the
 * saved overrides each time, and is also offered to other code.
 */
import { z } from 'zod';
import { DEFAULT_MODEL, MODEL_CATALOG, modelSelectionSchema } from '../models/model-catalog';
import { readBody } from '../request-body';
import type { CloudContext, CloudServiceModule } from '../service-module';
import { createPreparedStatementFactory } from '../statements';

const shortText = z.string().max(5000).nullable();

/** The preferences that a user may change. A request contains only those that should change. */
const changes = z
  .object({
    default_model_selection: modelSelectionSchema,
    default_coding_agent: z.enum(['claude', 'codex']),
    wallet_enabled: z.boolean().nullable(),
    onboarding_completed: z.boolean(),
    work_profile: z.union([shortText, z.record(z.string(), z.unknown())]),
    goal: z.union([shortText, z.record(z.string(), z.unknown())]),
    model_overrides: z.record(z.string().max(200), z.boolean()),
    default_funding_mode: z.string().max(50),
    source_storage_provider: z.enum(['vostrel', 'github']).nullable(),
  })
  .partial();

type Preferences = z.output<typeof changes>;

/**
 * These defaults are added to answers but not written to the database. A new default therefore
 * also reaches accounts that have never saved that preference.
 */
const AT_FIRST: Preferences = {
  default_model_selection: DEFAULT_MODEL,
  default_coding_agent: 'codex',
  wallet_enabled: null,
  onboarding_completed: false,
  work_profile: null,
  goal: null,
  source_storage_provider: 'vostrel',
};

export function createPreferencesModule(context: CloudContext) {
  const { database } = context;
  const { one, run } = createPreparedStatementFactory(database);
  const read = one<{ preferences: string }>(
    'SELECT preferences FROM account_preferences WHERE account_id = ?',
  );
  const write = run(
    `INSERT INTO account_preferences (account_id, preferences) VALUES (?, ?)
     ON CONFLICT (account_id) DO UPDATE SET preferences = excluded.preferences`,
  );

  // Null means that the account has no saved row, which the answer reports as is_persisted: false.
  // A row that contains "{}" already counts as persisted.
  function saved(accountId: string): Preferences | null {
    const row = read(accountId);
    return row ? JSON.parse(row.preferences) : null;
  }

  function enabledModels(accountId: string): string[] {
    // An override decides in both directions, and a model without one falls back to shownAtFirst.
    // This needs ?? because || would ignore an override of false. Overrides for models outside the
    // catalog have no effect.
    const overrides = saved(accountId)?.model_overrides ?? {};
    return MODEL_CATALOG.filter((model) => overrides[model.id] ?? model.shownAtFirst).map(
      (model) => model.id,
    );
  }

  const answer = (accountId: string) => {
    const ownPreferences = saved(accountId);
    return {
      preferences: { ...AT_FIRST, ...ownPreferences, enabled_model_ids: enabledModels(accountId) },
      is_persisted: ownPreferences !== null,
    };
  };

  const module: CloudServiceModule = {
    name: 'preferences',
    routes(app) {
      app.get('/auth/me/preferences', (c) => c.json(answer(c.get('caller').userId)));
      app.put('/auth/me/preferences', (c) => {
        const { userId } = c.get('caller');
        // The merge is shallow: if the saved overrides are {a: true} and the request sends {b:
        // false}, only {b: false} remains. Preferences that the request leaves out keep their
        // saved value.
        const next = { ...saved(userId), ...readBody(c, changes) };
        write(userId, JSON.stringify(next));
        return c.json(answer(userId));
      });
    },
  };
  return { module, enabledModels };
}
