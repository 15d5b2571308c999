import type { ReactNode } from 'react';
import { Button } from '../kit';

export interface LoginProviderButtonProps {
  onClick: () => void;
  disabled: boolean;
  loading: boolean;
  label: string;
  icon: ReactNode;
  loadingLabel?: string;
}

export function LoginProviderButton({
  onClick,
  disabled,
  loading,
  label,
  icon,
  loadingLabel = 'Opening browser…',
}: LoginProviderButtonProps) {
  return (
    <Button
      variant="outline"
      size="lg"
      className="login-button"
      // Uses `aria-disabled`, because with `disabled`, the button would lose the focus when it is pressed.
      aria-disabled={disabled}
      aria-busy={loading}
      onClick={disabled ? undefined : onClick}
    >
      {icon}
      {loading ? loadingLabel : label}
    </Button>
  );
}
