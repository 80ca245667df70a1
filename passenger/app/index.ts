/*
 * Publishes the page's shared names first, then starts the app.
 */
import {publish} from '../../shared/page-scope.ts';
import {published} from './published.ts';
import {start} from './start.ts';

publish(published);
start();
