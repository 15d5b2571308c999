import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import '../styles/index.css';
import './page-loading.css';
import { whenIdle } from '../kit/idle-moments';
import { leaveKeysToInputMethods } from '../kit/is-composing';
import { initAnalytics } from '../services/analytics/analytics';
import { preloadSettingsPage } from './loaded-settings-page';
import { Root } from './root';

initAnalytics();
leaveKeysToInputMethods();

const root = document.getElementById('root');
if (root) {
  createRoot(root).render(
    <StrictMode>
      <Root />
    </StrictMode>,
  );
}

// Loads the font for code in advance. Otherwise the whole page would be laid out again when the first code appears.
setTimeout(() => whenIdle(() => void document.fonts.load('1em "JetBrains Mono Variable"')), 500);
setTimeout(() => whenIdle(preloadSettingsPage), 3000);
