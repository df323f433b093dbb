"""The sources give a wheel, and the wheel a module that can be imported."""

import base64
import csv
import hashlib
import os
import pathlib
import shutil
import subprocess
import sys
import tempfile
import unittest
import zipfile

import oracle
from support import direct_only

ROOT = pathlib.Path(__file__).resolve().parents[2]
# What an installer does with the build-system table of pyproject.toml.
BUILD = """
import importlib, sys, tomllib
system = tomllib.load(open("pyproject.toml", "rb"))["build-system"]
assert system["requires"] == []
sys.path[:0] = system["backend-path"]
backend = importlib.import_module(system["build-backend"])
backend.build_sdist(sys.argv[1])
backend.build_wheel(sys.argv[1])
"""


@direct_only
@unittest.skipIf(sys.version_info < (3, 14), "the module is for CPython 3.14")
@unittest.skipIf("LD_PRELOAD" in os.environ, "sanitizers are not for installing")
class InstallTest(unittest.TestCase):
    def run_python(self, *arguments, **options):
        done = subprocess.run([sys.executable, *arguments], capture_output=True, text=True, timeout=900, **options)
        self.assertEqual(done.returncode, 0, done.stdout + done.stderr)
        return done.stdout

    def test_the_sources_build_and_install(self):
        with tempfile.TemporaryDirectory() as folder:
            copy, target = pathlib.Path(folder, "copy"), pathlib.Path(folder, "target")
            shutil.copytree(ROOT, copy, symlinks=True,
                            ignore=shutil.ignore_patterns(".git", "build*", "__pycache__"))
            # A build folder that was copied along belongs to another place.
            (copy / "build" / "wheel").mkdir(parents=True)
            (copy / "build" / "wheel" / "CMakeCache.txt").write_text(f"CMAKE_HOME_DIRECTORY:INTERNAL={folder}/first\n")
            # The compiler's cache knows these sources already, if the options are the same.
            warnings = os.environ.get("LUMARIS_WERROR") or ("ON" if os.environ.get("CI") else "")
            self.run_python("-c", BUILD, folder, cwd=copy, env=os.environ | {
                "CMAKE_ARGS": f"-DLUMARIS_WERROR={warnings}", "CMAKE_CXX_COMPILER_LAUNCHER": "ccache",
                "CCACHE_BASEDIR": str(copy), "CCACHE_NOHASHDIR": "1"})

            [wheel] = pathlib.Path(folder).glob("*.whl")
            self.assertEqual(wheel.name, f"lumaris_oracle-{oracle.version}-cp314-cp314-linux_x86_64.whl")
            with zipfile.ZipFile(wheel) as archive:
                archive.extractall(target)
            [record] = target.glob("*.dist-info/RECORD")
            for path, digest, size in csv.reader(record.read_text().splitlines()):
                content = (target / path).read_bytes()
                if digest:
                    expected = base64.urlsafe_b64encode(hashlib.sha256(content).digest()).decode().rstrip("=")
                    self.assertEqual((digest, size), (f"sha256={expected}", str(len(content))), path)

            program = "import importlib.metadata as m, oracle; print(oracle.__file__, oracle.version, m.version('lumaris-oracle'))"
            said = self.run_python("-c", program, cwd=folder, env=os.environ | {"PYTHONPATH": str(target)}).split()
            self.assertEqual(pathlib.Path(said[0]).parent, target)
            self.assertEqual(said[1:], [oracle.version] * 2)


if __name__ == "__main__":
    unittest.main()
