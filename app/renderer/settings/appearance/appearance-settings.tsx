/*
 * Shows one card for each theme mode and marks the chosen one. Pressing a card passes its mode
 * straight to `useTheme`, so there is no separate step for saving. The cards are built from a list
 * of options, which also determines the themes that each card's miniature shows.
 */
import { Moon, Sun, SunMoon } from 'lucide-react';
import { Icon, type IconGlyph, type ThemeMode, useTheme } from '../../kit';
import { getLabelsForOperatingSystem } from '../../services/platform/system-terms';
import { SectionHeader } from '../section-layout';
import type { SettingsSectionProps } from '../settings-section';
import './appearance-settings.css';

/**
 * A theme that can be drawn. Unlike a theme mode, it can't be “system”.
 */
type Surface = 'light' | 'dark';

interface ThemeModeOption {
  mode: ThemeMode;
  label: string;
  description: string;
  icon: IconGlyph;
  /**
   * The themes shown in the card's picture, from left to right in the markup. “System” lists both,
   * since it can result in either.
   */
  surfaces: readonly Surface[];
}

/**
 * A function rather than a constant, so that the operating system's term is looked up when
 * rendering and not when the module is loaded.
 */
const themeModeOptions = (): readonly ThemeModeOption[] => [
  {
    mode: 'light',
    label: 'Light',
    description: 'Always use the light interface',
    icon: Sun,
    surfaces: ['light'],
  },
  {
    mode: 'dark',
    label: 'Dark',
    description: 'Always use the dark interface',
    icon: Moon,
    surfaces: ['dark'],
  },
  {
    mode: 'system',
    label: 'System',
    description: `Match ${getLabelsForOperatingSystem().appearance}`,
    icon: SunMoon,
    surfaces: ['light', 'dark'],
  },
];

/** A small picture of the application in one or two themes. */
function Miniature({ surfaces }: Pick<ThemeModeOption, 'surfaces'>) {
  // Hidden from screen readers, because the card's label and description already say what it
  // offers. Each window carries its own `data-theme`, independent of the theme in use.
  return (
    <span className="theme-card__picture" aria-hidden="true">
      {surfaces.map((surface) => (
        <span key={surface} data-theme={surface} className="theme-card__window">
          <span className="theme-card__sidebar" />
          <span className="theme-card__lines">
            <span />
            <span />
            <span />
          </span>
        </span>
      ))}
    </span>
  );
}

/** Lets the user choose between a light and a dark theme. */
export function AppearanceSettings(_section: SettingsSectionProps) {
  // The mode is what the user chose, the resolved theme what comes of it. With “System” chosen and
  // a dark result, the System card is pressed while the header shows the moon.
  const { themeMode, resolvedTheme, setThemeMode } = useTheme();
  return (
    <>
      <SectionHeader
        title="Appearance"
        description="Choose how Vostrel should render light and dark surfaces."
        leading={<Icon icon={resolvedTheme === 'dark' ? Moon : Sun} size={20} />}
      />
      <div className="theme-cards">
        {themeModeOptions().map(({ mode, label, description, icon, surfaces }) => (
          <button
            key={mode}
            type="button"
            className="theme-card"
            aria-pressed={mode === themeMode}
            onClick={() => setThemeMode(mode)}
          >
            <Miniature surfaces={surfaces} />
            <span className="theme-card__label">
              <Icon icon={icon} /> {label}
            </span>
            <span className="theme-card__description">{description}</span>
          </button>
        ))}
      </div>
    </>
  );
}
