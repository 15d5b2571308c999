import { REHEARSAL_MODEL_ID } from '../../runtime-link';
import type { DesktopCredentials } from './desktop-credentials';
import { type CatalogModel, MODEL_CATALOG, type ModelSelection } from './model-catalog';
import { isModelAccessible } from './provider-configuration';

/** The one way of choosing that the window offers. */
export const CLASSIFIER = 'jev';

type Category = 'question' | 'work';

/** Only what is sure to be small: in doubt, and in every other language, a prompt asks for work. */
const SMALL_QUESTION = /^(what(['’]s| is| are| does| do)|who|when|where|which) [^.?!\n]{1,100}\?$/i;
const WORK =
  /\b(add|best|better|break|broken|bug|build|change|crash|create|design|error|fail|fix|implement|improve|issue|make|migrate|missing|need|plan|port|problem|refactor|remove|rename|rewrite|should|slow|test|update|write|wrong)/i;

/** How much work the first prompt of a chat asks for. */
export function classifyPrompt(prompt: string, attachments: number): Category {
  const text = prompt.trim();
  const isSmall = attachments === 0 && SMALL_QUESTION.test(text) && !WORK.test(text);
  return isSmall ? 'question' : 'work';
}

export const listAccessibleModels = (credentials: DesktopCredentials): CatalogModel[] =>
  MODEL_CATALOG.filter(
    (model) => model.id !== REHEARSAL_MODEL_ID && isModelAccessible(model, credentials),
  );

export const listEligibleModels = (
  credentials: DesktopCredentials,
  enabled: ReadonlySet<string>,
): CatalogModel[] => listAccessibleModels(credentials).filter((model) => enabled.has(model.id));

export interface RoutedChoice {
  model: CatalogModel;
  category: Category | 'continued';
  effort: string | null;
}

/** What is known of the prompt to choose for. */
export interface RoutedPrompt {
  text: string;
  attachments: number;
  /** What the user has selected: its provider is preferred. */
  current: ModelSelection;
  /** What answered the chat's last turn; null for a new chat. */
  last: ModelSelection | null;
}

/**
 * A model for a prompt. A chat stays with the one that it has, which knows its plan and has its beginning
 * in the cache; the first gets the strongest of the user's provider, but for a small question. A chat that
 * began with one gets the strongest as soon as it asks for more.
 */
export function chooseModel(
  { text, attachments, current, last }: RoutedPrompt,
  eligible: CatalogModel[],
): RoutedChoice | null {
  const same = eligible.find(({ id }) => id === last?.model_id);
  const provider = same?.provider ?? current.provider;
  const own = eligible.filter((model) => model.provider === provider);
  // The catalog lists each provider's models from the strongest to the fastest.
  const models = own.length > 0 ? own : eligible;
  const isQuestion = classifyPrompt(text, attachments) === 'question';
  const isForQuestions = same === models.at(-1) && last?.effort === 'low';
  if (same && (isQuestion || !isForQuestions)) {
    return { model: same, category: 'continued', effort: last?.effort ?? null };
  }
  const category = !last && isQuestion ? 'question' : 'work';
  const model = category === 'question' ? models.at(-1) : models[0];
  if (!model) return null;
  const isSmall = category === 'question' && model.efforts.includes('low');
  return { model, category, effort: isSmall ? 'low' : model.defaultEffort };
}
