/*
 * Checks grouping and locking together. Whichever models are enabled, the groups keep the same
 * order and content, and a model is marked as last, with the longer help text, only if it is the
 * single enabled one.
 */
import { expect, it } from 'vitest';
import type { CatalogModel } from '../../services/cloud/credentials/model-selection';
import { groupModelsByProvider } from './model-visibility';

const model = (provider: string, model_id: string): CatalogModel => ({
  model_selection: { provider, model_id },
  model_id,
  label: model_id,
  provider,
  help: 'Quick.',
});

/**
 * A Claude model separates the two OpenAI models, so the test shows that "mini" joins the group
 * opened by "gpt".
 */
const CATALOG = [model('openai', 'gpt'), model('anthropic', 'opus'), model('openai', 'mini')];

it.each([
  [['gpt', 'mini'], null],
  [['opus'], 'opus'],
  [[], null],
])(
  'the last enabled model can’t be disabled: if %j are enabled, the locked model is %j',
  (enabled, last) => {
    const groups = groupModelsByProvider(CATALOG, ({ model_id }) => enabled.includes(model_id));
    expect(groups.map(({ heading, models }) => [heading, ...models.map(({ id }) => id)])).toEqual([
      ['OpenAI', 'gpt', 'mini'],
      ['Claude', 'opus'],
    ]);
    for (const { id, isLast, help } of groups.flatMap(({ models }) => models)) {
      expect([id, isLast]).toEqual([id, id === last]);
      expect(help).toBe(isLast ? 'Quick. Keep at least one model enabled.' : 'Quick.');
    }
  },
);
