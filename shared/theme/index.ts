/*
 * Sets the document's theme as soon as the module is loaded.
 */
import {paintStoredTheme} from './stored-theme.ts';

paintStoredTheme();
