/*
 * Renders the checkbox for sharing diagnostics, with its title and hint; the parent holds the
 * value and gets each change through `onChange`.
 */
import { Activity } from 'lucide-react';
import { Icon } from '../kit';

/**
 * Links the label, the checkbox and the two texts that name and describe it. Since it is fixed,
 * the field can appear only once on a page.
 */
const ID = 'onboarding-diagnostics-opt-in';

export function DiagnosticsOptInField({
  checked,
  onChange,
}: {
  checked: boolean;
  onChange: (checked: boolean) => void;
}) {
  return (
    <label htmlFor={ID} className="diagnostics-opt-in">
      <Icon icon={Activity} />
      <span>
        <span id={`${ID}-title`} className="diagnostics-opt-in__title">
          Share app diagnostics to help improve Vostrel
        </span>
        <span id={`${ID}-hint`} className="diagnostics-opt-in__hint">
          Includes app logs, error details, and basic device information. You can turn this off
          anytime in Settings.
        </span>
      </span>
      <input
        id={ID}
        type="checkbox"
        aria-labelledby={`${ID}-title`}
        aria-describedby={`${ID}-hint`}
        checked={checked}
        onChange={(event) => onChange(event.target.checked)}
      />
    </label>
  );
}
