import './client-names.ts';
import './persistence.ts';
