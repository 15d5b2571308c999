import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import '../styles/index.css';
import './page-loading.css';
import { initAnalytics } from '../services/analytics/analytics';
import { Root } from './root';

initAnalytics();

const root = document.getElementById('root');
if (root) {
  createRoot(root).render(
    <StrictMode>
      <Root />
    </StrictMode>,
  );
}
