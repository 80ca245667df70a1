import {basename, dirname, posix, relative, sep} from 'node:path';
import {type BuildResult, build as bundle, type Metafile, type OutputFile} from 'esbuild';
import {IN_SEVERAL_OUTPUTS} from './page-scripts.ts';

type BuiltFile = Pick<OutputFile, 'path' | 'contents'>;

const SMALL = 4000; // bytes; below this a request costs more than the copies

/**
 * The bundler cuts a chunk for every set of modules that share something, be it one line. Those that hold nothing but
 * sources which may stand in several outputs move into the modules that import them. Chunks lie in one folder and are
 * known by their names.
 */
export async function withoutSmallChunks({outputFiles = [], metafile}: BuildResult): Promise<BuiltFile[]> {
  const small = new Map(
    outputFiles
      .filter(({path}) => {
        const [, output] = Object.entries(metafile?.outputs ?? {}).find(([name]) => path.endsWith(`/${name}`)) ?? [];
        return output && movesIntoModules(output);
      })
      .map(file => [nameOf(file), file]),
  );
  const others = outputFiles.filter(file => !small.has(nameOf(file)));
  return Promise.all(others.map(file => (importsSmall(file) ? merged(file) : file)));

  function importsSmall({text}: OutputFile): boolean {
    return [...small.keys()].some(name => text.includes(name));
  }

  async function merged(file: OutputFile): Promise<BuiltFile> {
    const {outputFiles: [output] = []} = await bundle({
      stdin: {contents: file.text, sourcefile: file.path},
      bundle: true,
      minify: true,
      format: 'esm',
      target: 'es2022',
      charset: 'utf8',
      legalComments: 'none',
      write: false,
      plugins: [
        {
          name: 'small chunks',
          setup(build) {
            build.onResolve({filter: /./}, ({path, importer}) => {
              if (small.has(basename(path))) return {path: basename(path), namespace: 'small'};
              const moved = small.get(importer);
              return {path: moved && path.startsWith('.') ? from(file, moved, path) : path, external: true};
            });
            build.onLoad({filter: /./, namespace: 'small'}, ({path}) => ({contents: small.get(path)?.text ?? ''}));
          },
        },
      ],
    });
    return {path: file.path, contents: output?.contents ?? file.contents};
  }
}

/** Whether it is a chunk that the modules which share it carry a copy of. */
export function movesIntoModules({entryPoint, bytes, inputs}: Metafile['outputs'][string]): boolean {
  const sources = Object.entries(inputs).filter(([, {bytesInOutput}]) => bytesInOutput > 0);
  return !entryPoint && bytes < SMALL && sources.every(([source]) => IN_SEVERAL_OUTPUTS.has(source));
}

const nameOf = ({path}: OutputFile) => basename(path);

/** What a chunk imports from its own folder, as the file says it that the chunk moves into. */
function from(file: OutputFile, chunk: OutputFile, path: string): string {
  const folder = relative(dirname(file.path), dirname(chunk.path)).split(sep).join('/');
  const address = posix.join(folder, path);
  return address.startsWith('.') ? address : `./${address}`;
}
