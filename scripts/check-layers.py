#!/usr/bin/python3
"""Checks the module graph under mailer/ against the table of layers in docs/architecture.md.

Reports includes of a module that the including module's DEPENDS does not reach, dependency cycles, modules
without Qt that depend on a GUI module, and modules that the table does not list, lists twice, or lists below
something that they use. Tests may also use TEST_DEPENDS."""
import fnmatch
import pathlib
import re
import sys

KEYWORDS = ('GUI', 'DEPENDS', 'LIBRARIES', 'TEST_DEPENDS', 'ALONE', 'TESTED_BY')
project = pathlib.Path(__file__).parent.parent
root = project / 'mailer'
problems = []


def read_module(cmake_file):
    text = re.sub(r'#.*', '', cmake_file.read_text())
    call = re.search(r'mailer_module\((.*?)\)', text, re.S)
    arguments, keyword = {}, None
    for word in call[1].split() if call else []:
        if word in KEYWORDS:
            keyword = word
            arguments[keyword] = []
        else:
            arguments[keyword].append(word)
    return arguments


modules = {str(file.parent.relative_to(root)): read_module(file) for file in root.rglob('CMakeLists.txt')}


def read_layers():
    """Returns the layer number of each module, and the lowest layer that may use Qt."""
    layers, lowest_gui, last = {}, 0, 0
    for line in (project / 'docs' / 'architecture.md').read_text().splitlines():
        if row := re.match(r'\| (\d) [^|]*\|(.*)\|$', line):
            last = int(row[1])
            for entry in re.findall(r'`([^`]+)`', row[2]):
                head, _, choices = entry.partition('{')
                for name in choices.rstrip('}').split(',') if choices else ['']:
                    for module in fnmatch.filter(modules, head + name):
                        layers.setdefault(module, []).append(last)
        elif '**no Qt below this line**' in line:
            lowest_gui = last
    return layers, lowest_gui


def reached_from(names):
    reached, pending = set(), list(names)
    while pending:
        name = pending.pop()
        if name in modules and name not in reached:
            reached.add(name)
            pending += modules[name].get('DEPENDS', [])
    return reached


def module_of(path):
    return next((str(folder) for folder in pathlib.PurePath(path).parents if str(folder) in modules), None)


layers, lowest_gui = read_layers()
for name, module in sorted(modules.items()):
    depends = module.get('DEPENDS', [])
    layer = layers.get(name, [])
    if len(layer) != 1:
        problems.append(f'{name}: error: docs/architecture.md lists the module {len(layer)} times')
        continue
    if 'GUI' in module and layer[0] < lowest_gui:
        problems.append(f'{name}: error: a GUI module is in layer {layer[0]}')
    for other in depends:
        if layers.get(other, layer)[0] > layer[0]:
            problems.append(f'{name}: error: layer {layer[0]} depends on {other} in layer {layers[other][0]}')
    if name in reached_from(depends):
        problems.append(f'{name}: error: the module depends on itself through a cycle')
    for other in depends:
        if other not in modules:
            problems.append(f'{name}: error: DEPENDS names {other}, which is not a module')
        elif 'GUI' in modules[other] and 'GUI' not in module:
            problems.append(f'{name}: error: a module without Qt depends on the GUI module {other}')

for file in sorted(root.rglob('*')):
    path = file.relative_to(root)
    name = module_of(path)
    if file.suffix not in ('.cpp', '.h') or not name or 'testdata' in path.parts:
        continue
    is_test = re.search(r'_(test|fuzz)$', file.stem) or file.stem.startswith('Test')
    allowed = reached_from([name] + (modules[name].get('TEST_DEPENDS', []) if is_test else []))
    for number, line in enumerate(file.read_text(errors='replace').splitlines(), 1):
        include = re.match(r'\s*#\s*include\s*["<]([^">]+)', line)
        if not include:
            continue
        if '..' in include[1].split('/'):
            problems.append(f'{file}:{number}: error: write the include relative to mailer/')
        elif '"' in line or (root / include[1]).exists():
            other = module_of(include[1])
            if other and other not in allowed:
                problems.append(f'{file}:{number}: error: the DEPENDS of {name} does not reach {other}')

print('\n'.join(problems) or f'{len(modules)} modules keep to their dependencies')
sys.exit(1 if problems else 0)
