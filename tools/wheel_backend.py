"""Makes the wheel of the module for pip. Needs CMake and a C++ compiler, and downloads
nothing. The variable CMAKE_ARGS adds settings to the build."""

import base64
import hashlib
import io
import os
import pathlib
import shlex
import shutil
import subprocess
import sys
import sysconfig
import tarfile
import tomllib
import zipfile

root = pathlib.Path(__file__).resolve().parent.parent
project = tomllib.loads((root / "pyproject.toml").read_text())["project"]
release = f"{project['name'].replace('-', '_')}-{project['version']}"


def metadata():
    return f"""Metadata-Version: 2.1
Name: {project['name']}
Version: {project['version']}
Summary: {project['description']}
Requires-Python: {project['requires-python']}
Description-Content-Type: text/markdown

{(root / project['readme']).read_text()}""".encode()


def compile_module():
    build = root / "build" / "wheel"
    environment = {"CMAKE_BUILD_PARALLEL_LEVEL": str(os.cpu_count()), **os.environ}
    if shutil.which("ninja"):
        environment.setdefault("CMAKE_GENERATOR", "Ninja")
    configure = ["cmake", "-S", root, "-B", build, "-Wno-dev", "-DCMAKE_BUILD_TYPE=Release",
                 f"-DLUMARIS_PYTHON_INCLUDE={sysconfig.get_path('include')}",
                 *shlex.split(os.environ.get("CMAKE_ARGS", ""))]
    if subprocess.run(configure, env=environment).returncode:
        # Perhaps the folder was copied with the project, or made by other tools: CMake takes neither.
        shutil.rmtree(build, ignore_errors=True)
        subprocess.run(configure, check=True, env=environment)
    subprocess.run(["cmake", "--build", build, "--target", "oracle_module"], check=True, env=environment)
    return (build / "module" / "oracle.so").read_bytes()


def build_wheel(wheel_directory, config_settings=None, metadata_directory=None):
    python = f"cp{sys.version_info.major}{sys.version_info.minor}"
    abi = "cp" + sysconfig.get_config_var("SOABI").split("-")[1]
    tag = f"{python}-{abi}-{sysconfig.get_platform().replace('-', '_').replace('.', '_')}"
    info = f"{release}.dist-info"
    files = {
        f"oracle{sysconfig.get_config_var('EXT_SUFFIX')}": compile_module(),
        f"{info}/METADATA": metadata(),
        f"{info}/WHEEL": f"Wheel-Version: 1.0\nGenerator: {project['name']}\nRoot-Is-Purelib: false\nTag: {tag}\n".encode(),
    }
    record = f"{info}/RECORD,,\n"
    for path, content in files.items():
        digest = base64.urlsafe_b64encode(hashlib.sha256(content).digest()).rstrip(b"=").decode()
        record += f"{path},sha256={digest},{len(content)}\n"
    files[f"{info}/RECORD"] = record.encode()

    wheel = f"{release}-{tag}.whl"
    with zipfile.ZipFile(pathlib.Path(wheel_directory, wheel), "w", zipfile.ZIP_DEFLATED) as archive:
        for path, content in files.items():
            archive.writestr(path, content)
    return wheel


def build_sdist(sdist_directory, config_settings=None):
    with tarfile.open(pathlib.Path(sdist_directory, f"{release}.tar.gz"), "w:gz") as archive:
        entry = tarfile.TarInfo(f"{release}/PKG-INFO")
        entry.size = len(metadata())
        archive.addfile(entry, io.BytesIO(metadata()))
        for part in ("CMakeLists.txt", "README.md", "pyproject.toml", "cmake", "src", "tools"):
            archive.add(root / part, f"{release}/{part}", filter=lambda file: None if "__pycache__" in file.name else file)
    return f"{release}.tar.gz"
