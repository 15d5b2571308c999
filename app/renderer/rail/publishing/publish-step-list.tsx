/*
 * Draws the steps of a deployment as an ordered list with an icon for each state. The state is
 * also given without the icon: `aria-current` marks the active step, and hidden text names the
 * others.
 */
import { Circle, CircleCheck, CircleX } from 'lucide-react';
import { BusyRing } from '../../identity/busy-ring';
import { Icon } from '../../kit';
import type { DeploymentStep, StepState } from './deployment-steps';

/**
 * Has no entry for `active`, which gets a moving ring instead. A new step state needs an icon
 * here.
 */
const ICONS = { complete: CircleCheck, pending: Circle, failed: CircleX, cancelled: CircleX };

const PublishStepIcon = ({ state }: { state: StepState }) =>
  state === 'active' ? <BusyRing size={16} /> : <Icon icon={ICONS[state]} size={16} />;

/** The steps of a deployment, with their states. */
export function PublishStepList({ label, steps }: { label: string; steps: DeploymentStep[] }) {
  return (
    <ol className="publish-steps" aria-label={label}>
      {steps.map(({ key, label: name, state }) => (
        <li key={key} data-state={state} aria-current={state === 'active' ? 'step' : undefined}>
          <PublishStepIcon state={state} />
          {name}
          {state !== 'active' && <span className="visually-hidden">, {state}</span>}
        </li>
      ))}
    </ol>
  );
}
