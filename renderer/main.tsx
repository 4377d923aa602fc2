import './look/index.css';
import { createRoot } from 'react-dom/client';
import { parsePopoutRoute } from './state/route';

const route = parsePopoutRoute(window.location.hash);
createRoot(document.getElementById('root')!).render(<p>{route.kind}</p>);
