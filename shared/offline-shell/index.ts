/*
 * Starts the connection watch as soon as the script runs.
 */
import {watchConnection} from './connection-watch.ts';

watchConnection();
