import { REHEARSAL_MODEL_ID } from '../../runtime-link';
import type { DesktopCredentials } from './desktop-credentials';
import { type CatalogModel, MODEL_CATALOG, type ModelSelection } from './model-catalog';
import { isModelAccessible } from './provider-configuration';

export const CLASSIFIER = 'jev';

type Category = 'question' | 'work';

/**
 * Matches only prompts that are certainly small questions. All others count as work, including those in other
 * languages.
 */
const SMALL_QUESTION = /^(what(['’]s| is| are| does| do)|who|when|where|which) [^.?!\n]{1,100}\?$/i;
const WORK =
  /\b(add|best|better|break|broken|bug|build|change|crash|create|design|error|fail|fix|implement|improve|issue|make|migrate|missing|need|plan|port|problem|refactor|remove|rename|rewrite|should|slow|test|update|write|wrong)/i;

/** Returns whether a prompt is a small question or asks for work. */
export function classifyPromptAsQuestionOrWork(prompt: string, attachmentCount: number): Category {
  const text = prompt.trim();
  const isSmall = attachmentCount === 0 && SMALL_QUESTION.test(text) && !WORK.test(text);
  return isSmall ? 'question' : 'work';
}

export const listAccessibleModels = (credentials: DesktopCredentials): CatalogModel[] =>
  MODEL_CATALOG.filter(
    (model) => model.id !== REHEARSAL_MODEL_ID && isModelAccessible(model, credentials),
  );

export const listAccessibleEnabledModels = (
  credentials: DesktopCredentials,
  enabledModelIds: ReadonlySet<string>,
): CatalogModel[] =>
  listAccessibleModels(credentials).filter((model) => enabledModelIds.has(model.id));

export interface RoutedChoice {
  model: CatalogModel;
  category: Category | 'continued';
  effort: string | null;
}

/** The information by which a model is chosen for a prompt. */
export interface RoutedPrompt {
  text: string;
  attachments: number;
  /**
   * The model that the user has selected. When a model is chosen for a new chat, models of the same provider are
   * preferred.
   */
  current: ModelSelection;
  /** The model that the chat has used last, or null for a new chat. */
  last: ModelSelection | null;
}

/**
 * Chooses a model for a prompt. A chat keeps its last model, which has already cached the conversation. A new chat gets
 * the strongest model of the user's provider or, for a small question, the fastest one. If a chat that began with a
 * small question then asks for work, it gets the strongest model.
 */
export function chooseModel(
  { text, attachments, current, last }: RoutedPrompt,
  eligibleModels: CatalogModel[],
): RoutedChoice | null {
  const lastModel = eligibleModels.find(({ id }) => id === last?.model_id);
  const provider = lastModel?.provider ?? current.provider;
  const modelsOfProvider = eligibleModels.filter((model) => model.provider === provider);
  const models = modelsOfProvider.length > 0 ? modelsOfProvider : eligibleModels;
  // The catalog lists each provider's most capable model first, and its fastest model last.
  const strongestModel = models[0];
  const fastestModel = models.at(-1);

  const isQuestion = classifyPromptAsQuestionOrWork(text, attachments) === 'question';
  const beganWithQuestion = lastModel === fastestModel && last?.effort === 'low';
  if (lastModel && (isQuestion || !beganWithQuestion)) {
    return { model: lastModel, category: 'continued', effort: last?.effort ?? null };
  }

  const isNewChat = last === null;
  if (isNewChat && isQuestion) {
    if (!fastestModel) return null;
    const { efforts, defaultEffort } = fastestModel;
    const effort = efforts.includes('low') ? 'low' : defaultEffort;
    return { model: fastestModel, category: 'question', effort };
  }
  if (!strongestModel) return null;
  return { model: strongestModel, category: 'work', effort: strongestModel.defaultEffort };
}
