import './closable-files.ts';
import '../src/platform/database/database-worker.ts';
