import type { ModelSelection } from '../../services/cloud/credentials/model-selection';

export interface ClassifierOption {
  id: string;
  available: boolean;
  detail?: string | null;
}

/** The model picker's entry that lets the service choose the model for each prompt. */
export interface AutoRouteOption {
  active: boolean;
  isAwaited?: boolean;
  label: string;
  classifier: string;
  classifierOptions?: ClassifierOption[];
  onSelect(classifier?: string): void;
  onEffortChange?(selection: ModelSelection): void;
  disabledReason?: string;
}
