import { REHEARSAL_MODEL_ID } from '../../runtime-link';
import type { DesktopCredentials } from './desktop-credentials';
import { type CatalogModel, MODEL_CATALOG, type ModelSelection } from './model-catalog';
import { isReachable } from './provider-configuration';

/** The one way of choosing that the window offers. */
export const CLASSIFIER = 'jev';

type Category = 'question' | 'change' | 'project';

const LARGE_TASK =
  /\b(refactor|migrate|architecture|redesign|rewrite|implement|build|design)\b[^.!?]*\b(system|service|app|application|module|project|database|everything|all)\b/i;
const CHANGE =
  /\b(add|fix|change|implement|create|write|remove|rename|refactor|build|update|test|bug|error|crash)\b/i;
const LONG_PROMPT = 1500;

/** How much work a prompt asks for, from its words and its length. */
export function categoryOf(prompt: string, attachments: number): Category {
  if (LARGE_TASK.test(prompt) || prompt.length > LONG_PROMPT || attachments > 3) return 'project';
  return CHANGE.test(prompt) || attachments > 0 ? 'change' : 'question';
}

const EFFORT: Record<Category, string> = { question: 'low', change: 'medium', project: 'high' };

/** The catalog lists each provider's models from the strongest to the fastest. */
function modelFor(category: Category, models: CatalogModel[]): CatalogModel | undefined {
  const place = { project: 0, change: 1, question: models.length - 1 }[category];
  return models[Math.min(place, models.length - 1)];
}

export const reachableModels = (credentials: DesktopCredentials): CatalogModel[] =>
  MODEL_CATALOG.filter(
    (model) => model.id !== REHEARSAL_MODEL_ID && isReachable(model, credentials),
  );

export const eligibleModels = (
  credentials: DesktopCredentials,
  enabled: ReadonlySet<string>,
): CatalogModel[] => reachableModels(credentials).filter((model) => enabled.has(model.id));

export interface RoutedChoice {
  model: CatalogModel;
  category: Category;
  effort: string | null;
}

/** A model for a prompt, of the provider that the user works with when it is among the eligible ones. */
export function chooseModel(
  prompt: string,
  attachments: number,
  current: ModelSelection,
  eligible: CatalogModel[],
): RoutedChoice | null {
  const category = categoryOf(prompt, attachments);
  const own = eligible.filter((model) => model.provider === current.provider);
  const model = modelFor(category, own.length > 0 ? own : eligible);
  if (!model) return null;
  const effort = model.efforts.includes(EFFORT[category]) ? EFFORT[category] : model.defaultEffort;
  return { model, category, effort };
}
